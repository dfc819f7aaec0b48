/*
 * Shows an agent's state as a coloured dot and a word. Waiting for input overrides the status in
 * both, so a running agent that waits reads as waiting.
 */
import type { AgentTreeNode } from '../../../common/conversation/index.ts'

const agentNodeStatusLabels = {
  idle: '就绪',
  starting: '启动中',
  running: '运行中',
  stopping: '停止中',
  completed: '已完成',
  interrupted: '已停止',
  failed: '失败',
}

export function AgentState({ status, waitingInput }: Pick<AgentTreeNode, 'status' | 'waitingInput'>) {
  return (
    <>
      <span className={`vrd-agent-state-dot ${waitingInput ? 'waiting' : status}`} />
      {waitingInput ? '等待主智能体协调' : agentNodeStatusLabels[status]}
    </>
  )
}

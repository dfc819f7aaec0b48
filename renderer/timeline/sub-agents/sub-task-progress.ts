/*
 * Picks one line for a list of sub-agent nodes by the first condition that holds: waiting, then
 * running, then failed, then all completed.
 */
import { type AgentTreeNode, isActiveStatus } from '../../../common/conversation/index.ts'

/** The most pressing thing about the sub-agents, in one line. */
export function subTaskProgress(nodes: readonly AgentTreeNode[]): string {
  const waiting = nodes.filter(({ waitingInput }) => waitingInput).length
  const running = nodes.filter(({ status }) => isActiveStatus(status)).length
  const failed = nodes.filter(({ status }) => status === 'failed').length
  if (waiting > 0) return `${waiting} 个子任务等待主智能体协调`
  if (running > 0) return `正在处理 ${running} 个子任务`
  if (failed > 0) return `${failed} 个子任务需要主智能体处理`
  // An empty list passes this test too and reads as 0 completed.
  const allCompleted = nodes.every(({ status }) => status === 'completed')
  return allCompleted ? `${nodes.length} 个子任务已完成` : `共 ${nodes.length} 个子任务`
}

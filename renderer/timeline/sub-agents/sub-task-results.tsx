/*
 * Draws the folded list of one root turn's sub-task results, one row per participant. The caller
 * holds the open state, the row's button opens a sub-agent by its thread id, and `outputNote`
 * condenses status, failed interactions and output count into the small text beside it.
 */
import type { RootTurnSummary, TurnParticipant } from '../../../common/conversation/index.ts'
import { useAttempt } from '../../base/index.ts'
import { Button, InlineError } from '../../ui/index.ts'
import { StatusLine } from '../status/status-lines.tsx'
import { Disclosure } from '../turns/folding.tsx'
import { openingFailedText, SubAgentSourceName, useSubAgentNames } from './agent-names.tsx'
import './sub-agents.css'

interface SubTaskResultsSummaryProps {
  summary: RootTurnSummary
  open: boolean
  onToggle: (open: boolean) => void
}

/**
 * A status without an entry here gives undefined, which `outputNote` drops, so a finished sub-task
 * shows no word for its status.
 */
const subTaskStatusLabels: Partial<Record<TurnParticipant['status'], string>> = {
  inProgress: '运行中',
  failed: '失败',
  interrupted: '已停止',
}

export function SubTaskResultsSummary({ summary, ...folded }: SubTaskResultsSummaryProps) {
  const { rootTurnId, participants, pendingSummary, complete } = summary
  const names = useSubAgentNames()
  // One error serves all rows: it is drawn once, below the list.
  const { error, choose } = useAttempt(openingFailedText)
  return (
    <Disclosure
      className="vrd-subagent-turn-summary"
      aria-label="本轮子任务结果"
      data-root-turn={rootTurnId}
      summary={`子任务结果 · ${participants.length} 项`}
      {...folded}
    >
      {pendingSummary && <StatusLine>仍有子任务结果待主智能体汇总。</StatusLine>}
      {!complete && <StatusLine>汇总未完整，正在补读记录。</StatusLine>}
      {participants.map(participant => (
        <div key={participant.threadId} className="vrd-subagent-result">
          <Button variant="ghost" size="sm" onClick={() => choose(() => names.open(participant.threadId))}>
            <SubAgentSourceName threadId={participant.threadId} name={participant.name} />
          </Button>
          <small className="vrd-subagent-output">{outputNote(participant)}</small>
        </div>
      ))}
      {error && <InlineError>{error}</InlineError>}
    </Disclosure>
  )
}

function outputNote({ status, interactionRefs, outputsComplete, outputPaths }: TurnParticipant): string {
  // Parts with nothing to tell are undefined or false and are filtered out before joining. A
  // failed task with two known outputs and no failed interaction gives '失败 · 2 个产出'.
  const notes = [
    subTaskStatusLabels[status],
    interactionRefs.some(interaction => interaction.status === 'failed') && '交互失败',
    outputsComplete ? `${outputPaths.length} 个产出` : '产出待同步',
  ]
  return notes.filter(Boolean).join(' · ')
}

/*
 * Gathers a turn's tool searches, files, plan and sub-task results into one section, or draws
 * nothing when there are none. It holds no folding state itself: each disclosure reads `expanded`
 * under its own key and reports a toggle through `onExpanded`.
 */
import { isFinalStatus, type ToolSearchRecord as Search } from '../../../common/conversation/index.ts'
import type { OpenFile } from '../../ui/index.ts'
import { SubTaskResultsSummary } from '../sub-agents/sub-task-results.tsx'
import { Disclosure, type Folding } from '../turns/folding.tsx'
import type { ShownTurn } from '../turns/shown-turns.ts'
import { PlanSteps } from './plan-steps.tsx'
import { TurnDeliverables } from './turn-deliverables.tsx'
import './outcome.css'

interface TurnExecutionSectionProps extends Folding {
  turn: ShownTurn
  onFile: OpenFile
}

const planEndings = { completed: '已结束', failed: '执行失败', interrupted: '已停止', unknown: '历史记录' }

/** What a turn looked for, and what it came to. */
export function TurnExecutionSection({ turn, expanded, onExpanded, onFile }: TurnExecutionSectionProps) {
  const { id, status, searches, subTasks } = turn
  // A plan without steps counts as none, so that it doesn't leave an empty disclosure.
  const plan = turn.plan?.plan.length ? turn.plan : undefined
  // Files wait for a final status. Until then they don't count as an outcome either, so a turn
  // with nothing else stays hidden.
  const files = isFinalStatus(status) && turn.deliverables?.length ? turn.deliverables : undefined
  const hasOutcome = Boolean(files || plan || subTasks)
  if (!hasOutcome && searches.length === 0) return null
  // `??` lets a stored `false` win over a default of `true`, so a plan that the user folded stays
  // folded. The prefixes `plan:` and `subagent-results:` keep two disclosures of the same turn
  // apart.
  const folded = (key: string, byDefault: boolean) => ({
    open: expanded[key] ?? byDefault,
    onToggle: (open: boolean) => onExpanded(key, open),
  })

  return (
    <section className="vrd-turn-execution">
      {searches.map(record => (
        <ToolSearchRecord key={record.id} record={record} {...folded(record.id, false)} />
      ))}
      {hasOutcome && (
        <div className="vrd-turn-outcome">
          {files && <TurnDeliverables files={files} completed={status === 'completed'} onFile={onFile} />}
          {plan && (
            <Disclosure
              className="vrd-turn-plan"
              summary={`本轮计划 · ${planEndings[status]}`}
              {...folded(`plan:${id}`, true)}
            >
              <PlanSteps value={plan} />
            </Disclosure>
          )}
          {subTasks && <SubTaskResultsSummary summary={subTasks} {...folded(`subagent-results:${id}`, true)} />}
        </div>
      )}
    </section>
  )
}

/**
 * Success is absent because its text needs a number.
 */
const searchOutcomes = { started: '搜索中', empty: '未找到工具', failed: '搜索失败', unconfirmed: '结果未确认' }

interface ToolSearchRecordProps {
  record: Search
  open: boolean
  onToggle: (open: boolean) => void
}

function ToolSearchRecord({ record: { status, count, query, tools, truncated }, ...folded }: ToolSearchRecordProps) {
  // The reported count goes before the length of the list: with a count of 12 and 5 tools listed
  // it says 12, and a count of 0 stays 0.
  const outcome = status === 'success' ? `找到 ${count ?? tools.length} 个工具` : searchOutcomes[status]
  return (
    <Disclosure className="vrd-native-search" summary={`工具搜索 · ${outcome}`} {...folded}>
      {query && <p>{query}</p>}
      <ul>
        {tools.map(({ source, name, description }) => (
          <li key={`${source}.${name}`}>
            <code>{source ? `${source}.${name}` : name}</code>
            <small>{description}</small>
          </li>
        ))}
      </ul>
      {truncated && <small>结果摘要已达到显示上限</small>}
    </Disclosure>
  )
}

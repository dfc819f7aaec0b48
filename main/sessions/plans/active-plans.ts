import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import type { SessionContext } from '../session-context.ts'

/** The most that the list tool gives at once. */
const pageSize = 50

const planPage = v.object({
  items: v.array(v.looseObject({})),
  next_cursor: v.nullish(v.string()),
})

/** Asks the plans as an agent would. Without their tools there are none. */
export async function hasActiveAgentPlan(context: SessionContext, projectId: string): Promise<boolean> {
  const { localPlanAdapter } = context.dependencies.agentHost
  if (!localPlanAdapter) return false
  const fence = context.fence('SESSION_CHANGED', '账号已切换。')
  const call = { owner: context.owner, threadId: '', turnId: '', callId: 'project-archive', check: () => fence.check() }
  const seen = new Set<unknown>()
  let cursor: unknown
  do {
    seen.add(cursor)
    const query = { limit: pageSize, ...(cursor ? { cursor } : {}) }
    const page = await fence.after(localPlanAdapter.execute('vrd_local_plan_list', query, call))
    if (!v.is(planPage, page)) throw brokenPaging()
    if (page.items.some(it => it.type === 'agent' && it.status === 'active' && it.projectId === projectId)) return true
    cursor = page.next_cursor
    if (cursor && seen.has(cursor)) throw brokenPaging()
  } while (cursor)
  return false
}

const brokenPaging = () => new DesktopError('INVALID_RESPONSE', '计划列表分页异常。')

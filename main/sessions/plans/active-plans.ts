/*
 * Lists plans page by page through the agent host's adapter, and finds out whether a project has
 * an active agent plan. The listing is a generator, so the search asks for no further page after a
 * match.
 */
import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import type { Fence } from '../../../common/fence.ts'
import type { SessionContext } from '../session-context.ts'

/** The most that the list tool gives at once. */
const pageSize = 50

/**
 * Only the frame is checked. An item may be any object, so an unfamiliar kind of plan doesn't end
 * the listing.
 */
const planPage = v.object({
  items: v.array(v.looseObject({})),
  next_cursor: v.nullish(v.string()),
})

export async function hasActiveAgentPlan(context: SessionContext, projectId: string): Promise<boolean> {
  for await (const plan of listPlans(context, 'project-archive', context.fence('SESSION_CHANGED', '账号已切换。'))) {
    if (plan.type === 'agent' && plan.status === 'active' && plan.projectId === projectId) return true
  }
  return false
}

/** Asks the plans as an agent would. Without their tools there are none. */
export async function* listPlans(context: SessionContext, callId: string, fence: Fence) {
  const { localPlanAdapter } = context.dependencies.agentHost
  if (!localPlanAdapter) return
  const call = { owner: context.owner, threadId: '', turnId: '', callId, check: () => fence.check() }
  const seen = new Set<unknown>()
  let cursor: unknown
  do {
    seen.add(cursor)
    const query = { limit: pageSize, ...(cursor ? { cursor } : {}) }
    const page = await fence.after(localPlanAdapter.execute('vrd_local_plan_list', query, call))
    if (!v.is(planPage, page)) throw brokenPaging()
    yield* page.items
    cursor = page.next_cursor
    // A repeated cursor would go round forever. If the first page and the page at `50` both answer
    // `50`, this throws after the second page's items.
    if (cursor && seen.has(cursor)) throw brokenPaging()
  } while (cursor)
}

const brokenPaging = () => new DesktopError('INVALID_RESPONSE', '计划列表分页异常。')

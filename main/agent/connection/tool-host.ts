/*
 * Builds the object through which tools reach a live connection, joining what tools and
 * reconciliation each need into one host. Data flows out through getters over the shared context,
 * so a tool that has awaited something sees the present turn, client or permission. Calls flow
 * back through small functions that hand over to the context or to the item projection. The host
 * holds no state of its own.
 */
import type { ReconciliationHost } from '../reconciliation/turn-item-pages.ts'
import type { ToolHost } from '../tools/index.ts'
import type { ConnectionContext } from './context.ts'
import type { ItemProjection } from './item-projection.ts'

export type ConnectionHost = ToolHost & ReconciliationHost

/** The connection as its tools see it. Every member is read anew, since each may change while a tool waits. */
export function toolHostOf(context: ConnectionContext, projection: ItemProjection): ConnectionHost {
  // Taken once, unlike the getters below: a change inside these objects is seen, but the context
  // must not swap them for others.
  const { dependencies, pending, hitl, approvals, browserCalls } = context
  return {
    pending,
    hitl,
    approvals,
    browserCalls,
    ports: dependencies,
    projectId: dependencies.projectId,
    hasTaskBrowser: dependencies.playwrightFactory !== undefined,
    get state() {
      return context.state
    },
    get owner() {
      return context.owner
    },
    get epoch() {
      return context.epoch
    },
    get client() {
      return context.client
    },
    get parentThreadId() {
      return context.parentThreadId
    },
    get permission() {
      return context.permission
    },
    get browserPermissionRevision() {
      return context.browserPermissionRevision
    },
    get registered() {
      return context.registered
    },
    // Undefined while the context has no sub-agents.
    get subagentSummary() {
      return context.subAgents?.summaries
    },
    get serverRouted() {
      return context.runningModel.serverRouted
    },
    get webSearchAvailable() {
      return context.runningModel.webSearchAvailable
    },
    get waitingHitl() {
      return context.waitingHitl
    },
    get userMessageDispatch() {
      return context.userMessageDispatch
    },
    authorize: () => context.authorize(),
    changed: () => context.changed(),
    diagnostic: failure => context.diagnostic(failure),
    failTurn: (code, message) => context.failTurn(code, message),
    // The given id is spread in last, so it replaces one that the item carries.
    projectItem: (item, id) => projection.project({ ...item, id }),
    keepScreenshot: (threadId, itemId, result) =>
      projection.pictures.captureBrowserImage(
        { type: 'dynamicToolCall', tool: 'browser_capture', ...result },
        threadId,
        itemId,
      ),
  }
}

import { invalidInput } from '../../../common/errors/index.ts'
import type { Fence } from '../../../common/fence.ts'
import type { WorkbenchKind, WorkbenchRequest, WorkbenchResults } from '../../../common/workbench/index.ts'
import { isRecord } from '../../../lib/pure/records.ts'
import { stopNow } from '../open/stop-session.ts'
import { dropExpiredRemoval } from '../queue/index.ts'
import type { SessionContext } from '../session-context.ts'
import { collectAttachments } from '../state/attachments.ts'
import { currentSessionId } from '../state/desktop-state.ts'
import { actOnQuestion } from './conversation-kinds.ts'
import { commands, queries } from './kinds.ts'
import { workbenchView } from './views.ts'

type Result = WorkbenchResults[WorkbenchKind]
type Handler = (context: SessionContext, request: WorkbenchRequest) => unknown

/** They change what the sidebar shows of any project, and may name the account that the window saw. */
const catalogKinds: WorkbenchKind[] = ['sessionRename', 'sessionArchive', 'sessionDelete']

/** They only move the user's place, which isn't worth waiting for the whole state to be written. */
const selectingKinds: WorkbenchKind[] = ['sessionOpen', 'homeOpen', 'projectSelect']

/** A stop, a question and a look at the open session must not wait behind a send. All else waits its turn. */
export async function action(context: SessionContext, request: WorkbenchRequest): Promise<Result> {
  if (!isRecord(request) || typeof request.kind !== 'string') throw invalidInput('无效操作。')
  const sameAccount = context.signInFence()
  const isOpen = (sessionId: string) => context.runtimes.has(currentSessionId(context.data, sessionId))

  if (request.kind === 'stop' && isOpen(request.sessionId)) await stopNow(context, request.sessionId)
  else if (request.kind === 'hitl') await actOnQuestion(context, request)
  else if (request.kind !== 'snapshot' || !(await isSelectionLoaded(context))) {
    return context.queue.run(() => {
      sameAccount.check()
      return sameAccount.after(perform(context, request, sameAccount))
    })
  }
  sameAccount.check()
  return workbenchView(context)
}

/** A plan may have opened the selected session before its list was ever read. */
async function isSelectionLoaded(context: SessionContext): Promise<boolean> {
  const id = context.data.sessionId ?? ''
  const isOpen = context.runtimes.has(id) || context.sessionLoadErrors.has(id)
  const isListed = context.sessions.length > 0 || context.search !== ''
  return isOpen && isListed && (await context.localAuthorize()) === context.owner
}

async function perform(context: SessionContext, request: WorkbenchRequest, sameAccount: Fence): Promise<Result> {
  const command = findHandler(commands, request.kind)
  const query = findHandler(queries, request.kind)
  if (!command && !query) throw invalidInput('无效操作。')
  await sameAccount.after(context.ready())
  if (query) return (await query(context, request)) as Result

  const fence = context.fence()
  const changesCatalog = catalogKinds.includes(request.kind)
  if (changesCatalog && 'revision' in request) await context.checkGivenRevision(request.revision)
  await command?.(context, withCurrentIds(context, request))
  fence.check()
  const now = context.clock.now()
  const expired = Object.values(context.data.composers).filter(queue => dropExpiredRemoval(queue, now))
  if (selectingKinds.includes(request.kind) && expired.length === 0) context.saveSoon()
  else if (request.kind !== 'snapshot' || expired.length > 0) {
    await fence.after(context.persist())
    await fence.after(collectAttachments(context))
  }
  if (changesCatalog) context.events.emit('change')
  return workbenchView(context)
}

/**
 * A new session gets its thread's id with its first message, behind which the request may have waited; a receipt and a
 * pin on the rail even keep the old one. No project, attachment or history entry has such an `id`. A save of the draft
 * is still refused: the composer knows better what of its text has gone with that message, and saves the rest.
 */
function withCurrentIds({ data }: SessionContext, request: WorkbenchRequest): WorkbenchRequest {
  if (request.kind === 'draft') return request
  const current = { ...request } as { sessionId?: unknown; id?: unknown }
  for (const key of ['sessionId', 'id'] as const) {
    const id = current[key]
    if (typeof id === 'string') current[key] = currentSessionId(data, id)
  }
  return current as WorkbenchRequest
}

function findHandler(table: object, kind: string): Handler | undefined {
  return Object.hasOwn(table, kind) ? (table as Record<string, Handler>)[kind] : undefined
}

/*
 * Answers questions about the selected session by asking its agent connection. Each function
 * checks its session against the loaded state after `ready`, then goes through `read`, which gets
 * the connection and refuses the answer if the account or the selection changed on the way. The
 * session has to be checked after `ready`, because loading an account replaces the state it is
 * compared with.
 */
import type { ConversationSearchPage, InspectedImage } from '../../../common/conversation/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import type { VersionedPreviewFile } from '../../../common/files/index.ts'
import type { WorkbenchView } from '../../../common/workbench/index.ts'
import { fieldsOf, hasOnlyKeys, isTextBetween } from '../../../lib/pure/records.ts'
import type { AgentConnection, AttachmentPreviewOptions } from '../../agent/index.ts'
import type { SessionContext } from '../session-context.ts'
import { workbenchView } from '../workbench/views.ts'

export async function searchConversation(context: SessionContext, request: unknown): Promise<ConversationSearchPage> {
  const { sessionId, query, cursor = null } = fieldsOf(request)
  // An empty `sessionId` passes here and is refused by `loadedSession`. A query of blanks passes
  // the length test, which is why it is also trimmed below.
  const isWellFormed =
    hasOnlyKeys(request, ['sessionId', 'query', 'cursor']) &&
    isTextBetween(sessionId, 0, 200) &&
    isTextBetween(query, 1, 200) &&
    (cursor === null || isTextBetween(cursor, 0, 8192))
  if (!isWellFormed || !query.trim()) throw invalidInput('搜索内容或分页无效。')
  await context.ready()
  return read(context, loadedSession(context, sessionId), '会话或账号已切换，请重新搜索。', connection =>
    connection.searchConversation(query, cursor),
  )
}

/** The view, with the whole conversation as it may be shared. */
export async function sharingSnapshot(context: SessionContext): Promise<WorkbenchView> {
  await context.ready()
  const sessionId = loadedSession(context, context.data.sessionId)
  const state = await read(context, sessionId, '会话或账号已切换，请重新打开分享。', open => open.sharingState())
  // The view is built after the read has passed its checks, and the state from the connection
  // replaces the one in the view.
  return { ...workbenchView(context), state }
}

export async function inspectImage(context: SessionContext, request: unknown): Promise<InspectedImage> {
  const { sessionId, itemId, agentThreadId } = fieldsOf(request)
  const changedText = '账号或会话已切换，请重新打开图像。'
  await context.ready()
  return read(context, selectedSession(context, sessionId), changedText, async connection => {
    // Without `agentThreadId` the image is the session's own; otherwise it is read through the
    // service of that child agent.
    if (!agentThreadId) return connection.inspectImage(String(itemId))
    const child = await connection.childService(String(agentThreadId))
    const image = await child.inspectImage(String(itemId))
    // The child may have left the agent tree while its image was read. `read` wouldn't notice, as
    // it compares only the parent connection.
    if (!connection.agentTree?.drivers.includes(child)) throw new DesktopError('ACCOUNT_CHANGED', changedText)
    return image
  })
}

export async function previewAttachment(
  context: SessionContext,
  request: unknown,
  options: AttachmentPreviewOptions,
): Promise<VersionedPreviewFile> {
  const { sessionId, itemId, attachmentId } = fieldsOf(request)
  await context.ready()
  return read(context, selectedSession(context, sessionId), '账号已切换，请重新打开附件。', connection =>
    connection.previewAttachment(String(itemId), String(attachmentId), options),
  )
}

/** Returns nothing from a session that the user has left meanwhile. */
async function read<T>(
  context: SessionContext,
  sessionId: string,
  changedText: string,
  ask: (connection: AgentConnection) => Promise<T>,
): Promise<T> {
  // Made before the first wait, so that a change during any of the three steps below is caught.
  const fence = context.fence('ACCOUNT_CHANGED', changedText)
  const connection = await fence.after(context.getRuntime(sessionId))
  const result = await fence.after(ask(connection))
  const accountKey = await fence.after(context.authorize())
  // The fence doesn't watch the selection. If the user opens another session during the read, the
  // account is the same but `selected` is another connection, and the result is dropped.
  if (accountKey !== context.owner || context.selected !== connection)
    throw new DesktopError('ACCOUNT_CHANGED', changedText)
  return result
}

/**
 * Takes the id from outside as unknown and returns the one from the state, which is known to be a
 * string.
 */
function selectedSession({ data }: SessionContext, sessionId: unknown): string {
  if (!data.sessionId || sessionId !== data.sessionId) throw new DesktopError('INVALID_THREAD', '请选择对应会话。')
  return data.sessionId
}

/**
 * Stricter than `selectedSession`: a session that is selected but failed to load is refused too,
 * since its conversation may be incomplete.
 */
function loadedSession({ data, sessionLoadErrors }: SessionContext, sessionId: string | null): string {
  if (!sessionId || sessionId !== data.sessionId || sessionLoadErrors.has(sessionId)) {
    throw new DesktopError('INVALID_THREAD', '请先打开对应会话。')
  }
  return sessionId
}

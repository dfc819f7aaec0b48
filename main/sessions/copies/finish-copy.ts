/*
 * Completes a copy on the desktop's side: it checks that the thread is the expected fork, gives it
 * its images, name and tool registrations, and enters it in the state. The runtime has to unload
 * the thread before the registrations are given. The state comes last, so a failure in an earlier
 * step adds no session to it. Requests and waits go through the scope's fence and fail once the
 * account or the catalogue's client has changed.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import { emptySessionDraft, newComposerQueue } from '../../../common/workbench/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { within } from '../../../lib/waiting/within.ts'
import { ImageSnapshots } from '../../agent/index.ts'
import type { DesktopState } from '../state/desktop-state.ts'
import type { CopyScope } from './copy-scope.ts'
import { type ForkRecord, forkConflict } from './fork-records.ts'
import { giveToolRegistrations } from './tool-registrations.ts'

const unloadTimeoutMs = 15_000

/** The desktop's part of a copy whose thread exists. Every step can be repeated. */
export async function finishCopy(scope: CopyScope, record: ForkRecord, copyId: string): Promise<void> {
  const { context, fence, rpc } = scope
  const { sourceSessionId, projectId, name } = record
  const { thread } = await rpc('thread/read', { threadId: copyId, includeTurns: false })
  // A thread with a parent is refused even if it was forked from the source.
  const isFromSource = thread.forkedFromId === sourceSessionId && !thread.parentThreadId
  if (thread.id !== copyId || thread.projectId !== projectId || !isFromSource) {
    throw forkConflict('副本来源或项目不匹配。')
  }
  await fence.after(new ImageSnapshots(context).forkThread(sourceSessionId, copyId))
  await rpc('thread/name/set', { threadId: copyId, name })
  await unsubscribeThread(scope, copyId)
  await giveToolRegistrations(context, fence, record, copyId)
  addCopyToState(context.data, record, copyId)
  await fence.after(context.persist())
}

/** The fork leaves the copy loaded in the catalogue's runtime, and no other runtime can run it until that lets go. */
async function unsubscribeThread({ context, fence, rpc }: CopyScope, threadId: string): Promise<void> {
  // Listening starts before the request, because the thread may close before the answer arrives.
  const closed = deferred<true>()
  const stopListening = context.catalog?.events.on('notification', ({ method, params }) => {
    if (method === 'thread/closed' && params.threadId === threadId) closed.resolve(true)
  })
  try {
    const { status } = await rpc('thread/unsubscribe', { threadId }, unloadTimeoutMs)
    if (status === 'notLoaded') return
    // Only these two statuses promise a closing that is worth waiting for; any other gets no
    // waiting time.
    const waitMs = status === 'unsubscribed' || status === 'notSubscribed' ? unloadTimeoutMs : 0
    // The promise resolves to true, so an empty result means that time ran out. The error leaves
    // the copy to be finished by a retry.
    if (!(await fence.after(within(waitMs, closed.promise)))) {
      throw new DesktopError('FORK_PENDING', '副本仍在准备中，请重试完成同步。')
    }
  } finally {
    stopListening?.()
  }
}

function addCopyToState(data: DesktopState, { settings, assets, source }: ForkRecord, id: string): void {
  // A repeated run keeps what is there, so a draft or queue that the user has begun in the copy
  // isn't reset.
  data.composers[id] ??= newComposerQueue(settings.permission, settings.effort, settings.model)
  data.drafts[id] ??= emptySessionDraft()
  // The clone keeps later changes to the copy's messages out of the record.
  data.userMessages[id] ??= structuredClone(assets.messages)
  if (assets.policy) data.agentPolicies = { ...data.agentPolicies, [id]: { ...assets.policy } }
  if (assets.topicFiles) data.topicFiles = { ...data.topicFiles, [id]: assets.topicFiles }
  data.forkSources = { ...data.forkSources, [id]: source }
  // Attachments that the state no longer knows get no new owner.
  for (const attachmentId of assets.attachmentIds.filter(known => data.historyAttachments[known])) {
    const owners = data.historyAttachmentOwners[attachmentId] ?? []
    // The Set makes this repeatable: owners a and b stay a and b when b is added again.
    data.historyAttachmentOwners[attachmentId] = [...new Set([...owners, id])]
  }
}

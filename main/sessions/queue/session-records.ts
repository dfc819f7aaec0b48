/*
 * Finds and changes the records that sending keeps for a session, and answers whether it may take
 * input or start a turn. The queue and the draft are created on first use and handed out as the
 * live objects, so callers change them in place. Such a change reaches the disk only with a later
 * `persist`, which `commit` combines with a new revision.
 */
import { isActiveStatus } from '../../../common/conversation/index.ts'
import type { AttachmentInput, StagedAttachment } from '../../../common/files/index.ts'
import { isProjectArchived } from '../../../common/projects/index.ts'
import { isAnswerInDoubt } from '../../../common/questions/index.ts'
import type { ProjectRecord } from '../../../common/runtime/index.ts'
import {
  type ComposerQueue,
  emptySessionDraft,
  newComposerQueue,
  type SessionDraft,
} from '../../../common/workbench/index.ts'
import type { QueueHost, SendingConnection, SendingState } from './queue-host.ts'
import { restampPermission } from './queue-repair.ts'

const maxExecutingSessions = 5

/** Creates the queue when the session has none. */
export function composerOf(data: Pick<SendingState, 'composers'>, sessionId: string): ComposerQueue {
  data.composers[sessionId] ??= newComposerQueue()
  const queue = data.composers[sessionId]
  // Even a lookup can raise the revision, because a new permission stamp changes the queue. It is
  // not saved here.
  if (restampPermission(queue)) queue.revision++
  return queue
}

/** Creates the draft when the session has none. */
export function draftOf(data: Pick<SendingState, 'drafts'>, sessionId: string): SessionDraft {
  data.drafts[sessionId] ??= emptySessionDraft()
  return data.drafts[sessionId]
}

/** Saves a change of the queue under a new revision. */
export function commit(host: Pick<QueueHost, 'persist'>, queue: ComposerQueue): Promise<void> {
  queue.revision++
  return host.persist()
}

export function selectedProject({ data, projects }: QueueHost): ProjectRecord | undefined {
  return projects.find(({ id }) => id === data.projectId)
}

/** It is the open session, and neither it nor its project is archived. */
export function isOpenForInput(host: QueueHost, sessionId: string): boolean {
  const project = selectedProject(host)
  const isOpen = host.data.sessionId !== null && host.data.sessionId === sessionId
  return isOpen && !host.archived && !(project && isProjectArchived(project))
}

/**
 * A session without an entry counts as 0, so its first stop, which makes it 1, is already a
 * visible change.
 */
export function stopVersionOf({ stopVersions }: QueueHost, sessionId: string): number {
  return stopVersions.get(sessionId) ?? 0
}

export function hasAnswerInDoubt({ interactions }: Pick<SendingState, 'interactions'>, sessionId: string): boolean {
  return Object.values(interactions[sessionId]?.answers ?? {}).some(isAnswerInDoubt)
}

export function hasFreeSlot({ runtimes }: QueueHost): boolean {
  // Four active sessions leave room for one more, five do not. A session whose own turn is active
  // is counted too.
  return [...runtimes.values()].filter(({ state }) => isActiveStatus(state.status)).length < maxExecutingSessions
}

export function withoutDataUrl({ dataURL: _, ...record }: StagedAttachment): StagedAttachment {
  return record
}

/** `check` fails when the account has changed while the file was copied. */
export async function attachToDraft(
  data: SendingState,
  sessionId: string,
  connection: SendingConnection,
  input: AttachmentInput,
  check: () => unknown,
): Promise<void> {
  const attachment = await connection.addAttachment(input)
  // Has to come before both writes: if it throws, neither the records nor the draft mention the
  // file.
  await check()
  data.managedAttachments[attachment.id] = withoutDataUrl(attachment)
  draftOf(data, sessionId).attachments.push(attachment)
}

/*
 * Turns what the user does in a cloud session into a pending operation, which is a request path
 * under /computers/ with a snake_case body. The forms for session actions, messages and starting a
 * computer all end in operationAt, which adds a new operation_id. A message takes one of two
 * forms, depending on the capabilities of the computer. The last functions go the other way and
 * read a session, a message or the end of a queue edit back out of an operation, so they depend on
 * the paths and field names written here.
 */
import type { RemoteWorkspaceOperation } from '../../../common/remote/index.ts'
import type { ComposerOperation } from '../../../common/workbench/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { textOf } from '../../../lib/pure/records.ts'
import {
  billingConsentFields,
  type CloudBillingTerms,
  type CloudComputer,
  type CloudSessionTarget,
} from '../client/index.ts'
import type { CloudMessage, ComposerSettings } from '../drafts/draft-rules.ts'
import { type CloudPendingOperation, isTaskSubmissionPath } from '../operations/pending-operation.ts'

export type OperationFields = Omit<RemoteWorkspaceOperation, 'operation_id'> & { attachment_ids?: string[] }

/** The session that an operation is for, and the turn that the user saw in it. */
export interface OperationPlace {
  target: CloudSessionTarget
  turnId?: string | null
}

/** What the composer may offer. A computer that doesn't name one of them has it with `chat_controls`. */
export function composerAllowances(computer: CloudComputer | undefined) {
  const { chat_controls = false, attachments, permissions, context_usage } = computer?.capabilities ?? {}
  return {
    attachments: attachments ?? chat_controls,
    permissions: permissions ?? chat_controls,
    contextUsage: context_usage ?? chat_controls,
  }
}

export function sessionOperation({ target, turnId }: OperationPlace, fields: OperationFields): CloudPendingOperation {
  // A missing, null or empty turn id leaves turn_id out of the body. The caller's fields are
  // spread after these ids and would win over them.
  const ids = { project_id: target.projectId, session_id: target.sessionId, ...(turnId && { turn_id: turnId }) }
  return operationAt(target.computerId, 'operations', { ...ids, ...fields })
}

export function startOperation(computerId: string, terms?: CloudBillingTerms): CloudPendingOperation {
  return operationAt(computerId, 'lifecycle', { action: 'start', ...billingConsentFields(terms) })
}

export function messageOperation(
  place: OperationPlace,
  computer: CloudComputer,
  message: CloudMessage & ComposerSettings,
): CloudPendingOperation {
  const form = computer.capabilities.task_autostart_v1 ? taskSubmission : directMessage
  // The preview stands beside the body. messageCarriedBy takes the attachments from it, since the
  // body has at most their ids, and mayBePosted measures the age of the operation from sentAt.
  return { ...form(place, computer, message), preview: { attachments: message.attachments, sentAt: Date.now() } }
}

function taskSubmission({ target }: OperationPlace, computer: CloudComputer, message: CloudMessage & ComposerSettings) {
  // The permission is always filled in here: a computer that allows no choice of it gets
  // 'workspace', whatever the message says.
  return operationAt(target.computerId, 'task-submissions', {
    project_id: target.projectId,
    session_id: target.sessionId,
    text: message.text,
    effort: message.effort,
    permission: composerAllowances(computer).permissions ? message.permission : 'workspace',
    attachment_ids: message.attachments.map(({ id }) => id),
    ...billingConsentFields(computer.service.billing),
  })
}

function directMessage(place: OperationPlace, computer: CloudComputer, message: CloudMessage & ComposerSettings) {
  const { text, effort, permission, attachments } = message
  const { queue, chat_controls } = computer.capabilities
  const allows = composerAllowances(computer)
  const controls = {
    effort,
    ...(allows.permissions && { permission }),
    ...(allows.attachments && { attachment_ids: attachments.map(({ id }) => id) }),
  }
  // Only the receipt of a send tells the id that a new session gets.
  const kind = queue && !place.target.sessionId?.startsWith('draft:') ? 'queue.enqueue' : 'session.send'
  // Without chat_controls the body has just the kind and the text, even if the computer names
  // permissions or attachments among its capabilities.
  return sessionOperation(place, { kind, text, ...(chat_controls && controls) })
}

function operationAt(computerId: string, route: string, fields: object): CloudPendingOperation {
  // Building the same operation again gives it another id, while readProgress looks up a receipt
  // by the id made here.
  return { path: `/computers/${computerId}/${route}`, body: { operation_id: newId(), ...fields } }
}

/** Returns nothing for what a cloud queue can't do, such as steering. */
export function queueFieldsOf(action: ComposerOperation, editingId?: string): Partial<OperationFields> | undefined {
  switch (action.type) {
    case 'edit':
      // The plain 'edit' is a different step: CloudSessionStore.send uses it to hand in the
      // changed text.
      return { queue_action: 'beginEdit', queue_item_id: action.id }
    case 'cancelEdit':
      // The item comes from the caller, who knows which one is being edited.
      return { queue_action: 'cancelEdit', queue_item_id: editingId }
    case 'pause':
    case 'resume':
      return { queue_action: action.type }
    case 'remove':
    case 'resolveAccepted':
      return { queue_action: action.type, queue_item_id: action.id }
    case 'move':
      return { queue_action: 'move', queue_item_id: action.id, before_id: action.beforeId }
    default:
      return undefined
  }
}

/**
 * Handing in the text and giving up both end an edit, while 'beginEdit' doesn't. An operation on
 * another item leaves this one's edit open.
 */
export const endsEditOf = (itemId: string | undefined, { body }: CloudPendingOperation): boolean =>
  (body.queue_action === 'edit' || body.queue_action === 'cancelEdit') && body.queue_item_id === itemId

export function pendingOperationTarget({ path, body }: CloudPendingOperation): CloudSessionTarget {
  // The path decides if it has an id of 32 lowercase hex digits followed by a slash. Otherwise the
  // body's computer_id counts, and without that the id is empty.
  return {
    computerId: /^\/computers\/([0-9a-f]{32})\//.exec(path)?.[1] ?? textOf(body.computer_id) ?? '',
    projectId: textOf(body.project_id) ?? '',
    sessionId: textOf(body.session_id),
  }
}

export function messageCarriedBy(operation: CloudPendingOperation): CloudMessage | undefined {
  const { body, preview } = operation
  // Both forms that messageOperation can give count as a message, as does a queued one. A start, a
  // stop or a queue update gives undefined.
  const isMessage = isTaskSubmissionPath(operation) || body.kind === 'session.send' || body.kind === 'queue.enqueue'
  return isMessage ? { text: textOf(body.text) ?? '', attachments: preview?.attachments ?? [] } : undefined
}

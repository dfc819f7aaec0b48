/*
 * Maps request kinds to the functions that carry them out, which are called with the host and the
 * request. Functions that already take that pair are entered as they are; the others are wrapped
 * to pick out and reshape the fields.
 */
import type { WorkbenchKind, WorkbenchRequestOf } from '../../../common/workbench/index.ts'
import { asyncAnswer } from './async-answer.ts'
import { composerAction } from './composer-action.ts'
import { addAttachment, referToFile, removeAttachment, saveDraft } from './draft-changes.ts'
import type { QueueHost } from './queue-host.ts'
import { reconnectTask } from './session-recovery.ts'

/** The workbench requests about what is written and sent. After each, the state is saved and the view returned. */
export const composerKinds = {
  draft: saveDraft,
  agentReference: referToFile,
  attachment: addAttachment,
  attachmentRemove: removeAttachment,
  // No revision goes along here, unlike with `composer` below.
  send: (host, { sessionId }) => composerAction(host, { sessionId, operation: { type: 'sendNow' } }),
  composer: (host, { sessionId, revision, operation }) => composerAction(host, { sessionId, revision, operation }),
  asyncAnswer,
  taskReconnect: (host, { sessionId }) => reconnectTask(host, sessionId),
} satisfies { [Kind in WorkbenchKind]?: (host: QueueHost, request: WorkbenchRequestOf<Kind>) => unknown }

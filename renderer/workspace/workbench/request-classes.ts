/*
 * Sorts view requests by what they touch: the selection, the sending of a message, a session's
 * draft, or what the view shows. The store asks these before a request leaves, and sets its flags,
 * leave guards and draft hold accordingly.
 */
import type {
  ComposerOperation,
  WorkbenchRequestOf,
  WorkbenchView,
  WorkbenchViewKind,
} from '../../../common/workbench/index.ts'

/** A request whose result is the whole view. */
export type ViewRequest = WorkbenchRequestOf<WorkbenchViewKind>

type Operation = ComposerOperation['type']

const sendingOperations: Operation[] = ['enqueue', 'sendNow', 'dispatch', 'sendEditedNow']
/**
 * `dispatch` is absent: it counts as sending, yet takes no hold on the draft.
 */
const draftOperations: Operation[] = [
  'enqueue',
  'sendNow',
  'edit',
  'saveEdit',
  'sendEditedNow',
  'cancelEdit',
  'restoreDraft',
]

/**
 * The store drops such a request if the page has moved since it was asked for.
 */
export function isSelectionRequest({ kind }: ViewRequest): boolean {
  return kind === 'projectSelect' || kind === 'sessionOpen' || kind === 'sessionNew'
}

export function sendsMessage(request: ViewRequest): boolean {
  return request.kind === 'send' || (request.kind === 'composer' && sendingOperations.includes(request.operation.type))
}

/** Whether the desktop rewrites that session's draft on the way. */
export function mutatesDraft(request: ViewRequest, sessionId: string): boolean {
  // A request without a `sessionId` ends here, since undefined equals no string.
  if (sessionIdOf(request) !== sessionId) return false
  if (request.kind === 'composer') return draftOperations.includes(request.operation.type)
  return request.kind === 'send' || request.kind === 'agentReference'
}

/** Whether it takes away what the view shows. */
export function needsLeaveGuards(request: ViewRequest, view: WorkbenchView | null): boolean {
  switch (request.kind) {
    case 'sessionNew':
    case 'projectCreate':
      return true
    case 'sessionOpen':
      // Before the first view, opening 's1' asks the guards, while archiving it does not.
      return request.id !== view?.sessionId
    case 'sessionArchive':
      return request.id === view?.sessionId
    case 'projectSelect':
      return request.id !== view?.projectId
    case 'projectUpdate':
      return request.id === view?.projectId && request.archived === true
    default:
      return false
  }
}

export function sessionIdOf(request: ViewRequest): string | undefined {
  return 'sessionId' in request ? request.sessionId : undefined
}

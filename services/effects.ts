/** What the services count as having happened, however often it was asked for. */
export type EffectName =
  | 'account.registered'
  | 'session.opened'
  | 'session.ended'
  | 'text-message.sent'
  | 'password.reset'
  | 'nickname.changed'
  | 'avatar.changed'
  | 'friend-request.sent'
  | 'group.created'
  | 'message.sent'
  | 'comment.posted'
  | 'share-snapshot.created'
  | 'share-delivery.created'
  | 'forward-batch.created'
  | 'library-copy.created'
  | 'feedback-ticket.created'
  | 'telemetry.stored'
  | 'activity.stored'
  | 'observation.stored'
  | 'observation.rejected'
  | 'announcement-receipt.stored'
  | 'billing-notice.claimed'
  | 'order.created'
  | 'order.paid'
  | 'order.closed'
  | 'payment.requested'
  | 'invoice.requested'
  | 'invoice.corrected'
  | 'card.redeemed'
  | 'points.redeemed'
  | 'activity-code.claimed'
  | 'model-request.accepted'
  | 'model-request.cancelled'
  | 'drive-folder.created'
  | 'drive-upload.completed'
  | 'drive-right.changed'
  | 'object-part.received'
  | 'plan.created'
  | 'plan.changed'
  | 'plan-condition.confirmed'
  | 'plan-run.requested'
  | 'plan-run.cancelled'
  | 'plan-result.corrected'
  | 'sandbox-job.charged'
  | 'web.searched'
  | 'web.fetched'

/**
 * One entry for each thing that happened: a request that is served twice and does its work twice
 * gives two.
 */
export interface Effect {
  /**
   * Drawn from the fixed union, so a misspelt name fails the type check.
   */
  name: EffectName
  /** Missing for what was done without an account. */
  accountId?: number
  /**
   * Its shape depends on the name, so readers must narrow it first. A completed drive upload gives
   * an object with `nodeId`, `versionId` and `name`.
   */
  detail?: unknown
}

/**
 * `Versions.activate` calls it last, after the row, quota and node are changed, so an earlier
 * error leaves nothing noted.
 */
export type NoteEffect = (effect: Effect) => void

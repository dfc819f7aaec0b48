import { raiseWindowEvent } from '../../base/index.ts'

const wholeCount = (count: unknown) => (Number.isFinite(count) ? Math.max(0, Math.trunc(Number(count))) : 0)

/** Tells the rail, which would otherwise learn it at its next poll. */
export function publishCollaborationUnread(total: unknown): void {
  raiseWindowEvent('vir:collaboration-unread-changed', { total: wholeCount(total) })
}

export function formatUnreadBadge(count: unknown): string {
  return wholeCount(count) > 99 ? '99+' : String(wholeCount(count))
}

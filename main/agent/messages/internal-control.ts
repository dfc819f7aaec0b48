import type { DisplayItem, UserMessageRecord } from '../../../common/conversation/index.ts'

/** A session's messages by their client id, in the order of sending. */
export type UserMessageRecords = Record<string, UserMessageRecord>

export function isInternalControl(record: UserMessageRecord | undefined): boolean {
  return record?.internalControl?.visibility === 'internal_control'
}

export function hideInternalControlMessages(
  items: readonly DisplayItem[],
  records: UserMessageRecords = {},
): DisplayItem[] {
  return items.filter(
    ({ type, clientId }) => !(type === 'userMessage' && clientId && isInternalControl(records[clientId])),
  )
}

/** Stands in for the runtime's preview of a session, where that might show a message that the user never wrote. */
export function lastVisibleUserText(records: UserMessageRecords = {}): string | undefined {
  const messages = Object.values(records)
  if (!messages.some(isInternalControl)) return undefined
  return messages.findLast(message => !message.internalControl)?.text ?? ''
}

/** Whether a search has found the session only by what the user never saw. */
export function matchesOnlyInternalControl(
  records: UserMessageRecords | undefined,
  query: string,
  sessionName: string,
): boolean {
  const hasQuery = (text: string) => text.toLowerCase().includes(query.toLowerCase())
  const found = Object.values(records ?? {}).filter(({ text }) => hasQuery(text))
  return !hasQuery(sessionName) && found.length > 0 && found.every(isInternalControl)
}

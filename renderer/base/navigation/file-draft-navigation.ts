import { type FileDraftNavigation, isCloudFileReference } from '../../../common/workbench/index.ts'
import { fieldsOf, parseJson } from '../../../lib/pure/records.ts'
import { raiseWindowEvent } from '../window-events.ts'

// The page that it is meant for may not be shown yet, so it waits in the session storage.
const key = 'vrd:file-draft-navigation'

export function announceFileDraftNavigation(record: FileDraftNavigation): void {
  sessionStorage.setItem(key, JSON.stringify(record))
  raiseWindowEvent(key)
}

/** `sessionId` is null for the home page. A record for someone else stays; one that nobody can use goes. */
export function readFileDraftNavigation(revision: number, sessionId: string | null): FileDraftNavigation | null {
  const record = parseJson(sessionStorage.getItem(key) ?? '')
  if (isUsable(record, revision)) return record.sessionId === sessionId ? record : null
  sessionStorage.removeItem(key)
  return null
}

/** Leaves a record that was announced after this one. */
export function clearFileDraftNavigation(record: FileDraftNavigation): void {
  if (sessionStorage.getItem(key) === JSON.stringify(record)) sessionStorage.removeItem(key)
}

function isUsable(value: unknown, currentRevision: number): value is FileDraftNavigation {
  const { revision, sessionId, reference } = fieldsOf(value)
  const hasAddressee = sessionId === null || typeof sessionId === 'string'
  return revision === currentRevision && hasAddressee && isCloudFileReference(reference)
}

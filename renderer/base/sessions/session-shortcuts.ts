import { type SessionShortcutsRecord, withNewestEntry } from '../../../common/projects/index.ts'
import { normalizeSessionStatusInfo, type StatusSubject } from '../../../common/workbench/index.ts'
import { keepWithinDraftLimit } from './draft-limit.ts'

export type SessionPin = SessionShortcutsRecord['pins'][number]
export type ShortcutTarget = SessionPin['target']

const maxPins = 200
const maxLabelLength = 1000

export function sessionShortcutKey({ computerId, projectId, sessionId }: ShortcutTarget): string {
  return JSON.stringify(computerId ? ['cloud', computerId, projectId, sessionId] : ['local', projectId, sessionId])
}

/** Differs as soon as the status is about another turn, outcome or stop. */
export function sessionStatusSignature(session: StatusSubject & { updatedAt?: number }): string {
  const { kind, turnId = '', requestId = '', lastOutcome, cancelRequest } = normalizeSessionStatusInfo(session)
  // The lists date one and the same run differently, so that time only stands in for an id.
  const changedAt = turnId || requestId ? 0 : (session.updatedAt ?? 0)
  const endedAt = lastOutcome?.endedAt ?? changedAt
  return JSON.stringify([kind, turnId, requestId, lastOutcome?.turnId ?? '', endedAt, cancelRequest?.id ?? ''])
}

export function pinIndexOf({ pins }: SessionShortcutsRecord, target: ShortcutTarget): number {
  const key = sessionShortcutKey(target)
  return pins.findIndex(pin => sessionShortcutKey(pin.target) === key)
}

/** Returns nothing when there is no room for another pin. */
export function withPinToggled(record: SessionShortcutsRecord, pin: SessionPin): SessionShortcutsRecord | undefined {
  const index = pinIndexOf(record, pin.target)
  if (index >= 0) return { ...record, pins: record.pins.toSpliced(index, 1) }
  if (record.pins.length >= maxPins) return undefined
  const { sessionId, projectId, computerId } = pin.target
  const added = {
    target: { sessionId, projectId, ...(computerId && { computerId }) },
    title: pin.title.slice(0, maxLabelLength),
    projectName: pin.projectName.slice(0, maxLabelLength),
    location: pin.location.slice(0, maxLabelLength),
  }
  return withinLimit({ ...record, pins: [...record.pins, added] })
}

/** The pinned session goes on under another id, and perhaps another name. Returns nothing when it isn't pinned. */
export function withPinMoved(
  record: SessionShortcutsRecord,
  target: ShortcutTarget,
  { id, name }: { id: string; name?: string },
): SessionShortcutsRecord | undefined {
  const index = pinIndexOf(record, target)
  const pin = record.pins[index]
  if (!pin) return undefined
  const title = (name || pin.title).slice(0, maxLabelLength)
  const moved = { ...pin, target: { ...pin.target, sessionId: id }, title }
  return { ...record, pins: record.pins.with(index, moved) }
}

export function withSeen(record: SessionShortcutsRecord, key: string, signature: string): SessionShortcutsRecord {
  return withinLimit({ ...record, seen: withNewestEntry(record.seen, key, signature) })
}

function withinLimit(record: SessionShortcutsRecord): SessionShortcutsRecord {
  return { ...record, seen: keepWithinDraftLimit(record.seen, { ...record, seen: {} }) }
}

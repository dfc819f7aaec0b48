import {
  type DisplayItem,
  type NavigationEntry,
  type NavigationIndex,
  type SessionInteractions,
  turnIdOf,
} from '../../../common/conversation/index.ts'
import { hitlTranscriptEntries, type QuestionInteractions } from '../../../common/questions/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'

const maxEntryLength = 4000

export function navigationEntries(
  items: readonly DisplayItem[],
  interactions: QuestionInteractions | undefined,
): NavigationEntry[] {
  return hitlTranscriptEntries(items, interactions).map(({ images, ...entry }) => ({
    ...entry,
    turnId: turnIdOf(entry.kind === 'hitl' ? entry.id.slice('hitl:'.length) : entry.id),
    text: cutText(entry.text, maxEntryLength),
    ...(images && { images: images.map(({ name }) => ({ name })) }),
  }))
}

/** Brings the index up to date with what is loaded. */
export function mergeNavigation(
  index: NavigationIndex,
  items: readonly DisplayItem[],
  interactions: SessionInteractions | undefined,
): NavigationIndex {
  const turnIds = [...new Set([...index.turnIds, ...items.map(({ id }) => turnIdOf(id))])]
  const entries = byId([...index.entries, ...navigationEntries(items, interactions)])
  // The message that carried some answers may be loaded while the message that asked for them isn't.
  for (const [askedId, { status, clientUserMessageId }] of Object.entries(interactions?.answers ?? {})) {
    if (status !== 'answered' || !clientUserMessageId || !entries.has(`hitl:${askedId}`)) continue
    for (const { id, clientId } of items) {
      if (clientId === clientUserMessageId) entries.delete(id)
    }
  }
  return { turnIds, entries: inTurnOrder([...entries.values()], turnIds, entry => entry.turnId) }
}

/** An item that is shown already wins over its copy from the history, which may be older. */
export function mergeHistoryItems(
  current: readonly DisplayItem[],
  loaded: readonly DisplayItem[],
  turnIds: readonly string[] = [],
): DisplayItem[] {
  return inTurnOrder([...byId(interleave(current, loaded)).values()], turnIds, item => turnIdOf(item.id))
}

/** Each list has the order of the history, so what both have tells where the rest belongs. */
function interleave(current: readonly DisplayItem[], loaded: readonly DisplayItem[]): DisplayItem[] {
  const positions = new Map(current.map(({ id }, position) => [id, position]))
  let taken = 0
  const merged = loaded.flatMap(item => {
    const position = positions.get(item.id)
    if (position === undefined) return item
    const upToIt = current.slice(taken, position + 1)
    taken = position + 1
    return upToIt
  })
  return [...merged, ...current.slice(taken)]
}

/** Of two with one id, the later takes the place of the earlier. */
function byId<Entry extends { id: string }>(entries: Entry[]): Map<string, Entry> {
  return new Map(entries.map(entry => [entry.id, entry]))
}

function inTurnOrder<Entry>(entries: Entry[], turnIds: readonly string[], turnOf: (entry: Entry) => string): Entry[] {
  const positions = new Map(turnIds.map((id, position) => [id, position]))
  const positionOf = (entry: Entry) => positions.get(turnOf(entry)) ?? turnIds.length
  return entries.sort((a, b) => positionOf(a) - positionOf(b))
}

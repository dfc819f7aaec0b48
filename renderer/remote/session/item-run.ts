import type { RemoteItem } from '../../../common/remote/index.ts'

/** Items that follow one another without a gap, oldest first: one page of a conversation, or several joined. */
export interface ItemRun {
  items: RemoteItem[]
  /** Of the page before them. Null when they begin the conversation. */
  cursor: string | null
}

export function runOf({
  items = [],
  next_cursor = null,
}: {
  items?: RemoteItem[]
  next_cursor?: string | null
}): ItemRun {
  return { items, cursor: next_cursor }
}

/** What has slid out of the newest page keeps its place. Returns nothing when the two don't meet. */
export function withNewestPage(held: ItemRun, page: ItemRun): ItemRun | undefined {
  if (page.cursor === null) return page
  const joint = firstSharedIndex(held, page)
  if (joint < 0) return undefined
  const beginsEarlier = joint === 0 && held.items[0]?.id !== page.items[0]?.id
  return beginsEarlier ? page : { items: [...held.items.slice(0, joint), ...page.items], cursor: held.cursor }
}

/** The page must meet the held items, or end just before them. */
export function withOlderPage(held: ItemRun, page: ItemRun): ItemRun {
  const joint = firstSharedIndex(page, held)
  if (joint === 0) return held.items[0]?.id === page.items[0]?.id ? { ...held, cursor: page.cursor } : held
  return { items: [...(joint < 0 ? page.items : page.items.slice(0, joint)), ...held.items], cursor: page.cursor }
}

export const meets = (run: ItemRun, other: ItemRun): boolean => firstSharedIndex(run, other) >= 0

function firstSharedIndex(run: ItemRun, other: ItemRun): number {
  const ids = new Set(other.items.map(({ id }) => id))
  return run.items.findIndex(({ id }) => ids.has(id))
}

/*
 * Holds the ordered list of pictures and which of them is current, and moves one step at a time.
 * `move` uses a neighbour already in the list, or else loads pages from the source until a picture
 * turns up, the source has no more, or the limit for one press is reached. `message` derives its
 * text from the same state, so it needs no updates of its own. News of later messages can reopen
 * the forward end, even in the middle of a load.
 */
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { Store } from '../../base/index.ts'
import { type CollaborationFileEntry, imageEntryKey, isImageEntry } from '../history/file-entries.ts'
import type { Direction, GallerySource } from './gallery-source.ts'

/**
 * Pages may hold no pictures at all, so one press reads at most this many before handing control
 * back to the user.
 */
const pagesPerStep = 10

interface PagerState {
  items: CollaborationFileEntry[]
  current: CollaborationFileEntry
  more: Record<Direction, boolean>
  blocked: Record<Direction, string>
  busy: boolean
  error: string
}

/** Steps through the pictures of a source, and fetches pages when they run out. */
export class ImageGalleryPager extends Store<PagerState> {
  private latestSequence: number | undefined

  constructor(
    private readonly source: GallerySource,
    opened: CollaborationFileEntry,
  ) {
    // The opened entry is added in case the source lacks it. If it is there already, the duplicate
    // is dropped by key.
    const items = newImages([], [...source.items, opened])
    super({
      items,
      current: items.find(item => imageEntryKey(item) === imageEntryKey(opened)) ?? opened,
      more: { before: source.before, after: source.after },
      blocked: { before: source.beforeBlocked ?? '', after: source.afterBlocked ?? '' },
      busy: false,
      error: '',
    })
    this.latestSequence = source.latestSequence
  }

  neighbour(direction: Direction): CollaborationFileEntry | undefined {
    const { items, current } = this.state
    // `indexOf` compares by identity, so `current` has to be the object from `items`, not an equal
    // copy. Before the first picture the index is -1, which gives undefined.
    return items[items.indexOf(current) + (direction === 'before' ? -1 : 1)]
  }

  available(direction: Direction): boolean {
    return this.neighbour(direction) !== undefined || this.state.more[direction]
  }

  /** Why it can't go on, or which end it has reached. */
  get message(): string {
    const { error, blocked } = this.state
    const hasEarlier = this.available('before')
    const hasLater = this.available('after')
    // An error wins over the ends. A blocked reason counts only once nothing is left in that
    // direction. A lone picture with no more pages either way is reported as the first.
    const reason = error || (!hasEarlier && blocked.before) || (!hasLater && blocked.after)
    if (reason) return reason
    if (!hasEarlier) return '已到第一张'
    return hasLater ? '' : '已到最后一张'
  }

  notifyLatest(sequence: number): void {
    if (this.latestSequence === undefined || sequence <= this.latestSequence) return
    this.latestSequence = sequence
    this.set({ more: { ...this.state.more, after: true } })
  }

  async move(direction: Direction): Promise<void> {
    if (this.ended || this.state.busy) return
    // A function rather than a value, because each loaded page changes the answer, and so does the
    // view ending meanwhile.
    const mustSearch = () => !this.ended && !this.neighbour(direction) && this.state.more[direction]
    this.set({ busy: mustSearch(), error: '' })
    try {
      for (let pages = 0; pages < pagesPerStep && mustSearch(); pages++) await this.loadPage(direction)
      const error = mustSearch() ? '这段历史暂无图片，可以继续查找。' : ''
      // If nothing was found, the current picture stays. Pages read so far remain in the list, and
      // the next press continues after them.
      this.set({ busy: false, error, current: this.neighbour(direction) ?? this.state.current })
    } catch (error) {
      this.set({ busy: false, error: failureText(error, '图片列表加载失败，请重试。') })
    }
  }

  private async loadPage(direction: Direction): Promise<void> {
    const latestBefore = this.latestSequence
    const page = await this.source.load(direction, this.signal)
    // Read after the wait, since `notifyLatest` may have changed the state during it.
    const { items, more, blocked } = this.state
    const added = newImages(items, page.items)
    // The page may have been answered before the newer message existed. Its claim that nothing
    // follows must not undo the news.
    const hasNews = direction === 'after' && this.latestSequence !== latestBefore
    this.set({
      items: direction === 'before' ? [...added, ...items] : [...items, ...added],
      more: { ...more, [direction]: page.more || hasNews },
      blocked: { ...blocked, [direction]: page.blocked ?? '' },
    })
  }
}

function newImages(known: CollaborationFileEntry[], entries: CollaborationFileEntry[]): CollaborationFileEntry[] {
  // `keys.add` returns the set, which is truthy, so the first entry with a key passes and is
  // remembered, and later ones with that key are dropped.
  const keys = new Set(known.map(imageEntryKey))
  return entries.filter(
    entry => isImageEntry(entry) && !keys.has(imageEntryKey(entry)) && keys.add(imageEntryKey(entry)),
  )
}

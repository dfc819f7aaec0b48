/*
 * Keeps the picture on display in step with a pager and with the recalls it is told of. A move of
 * the pager, a new recall, a retry and a repeating timer all lead to `show`, which loads the
 * current entry and publishes a url or an error. Results come back through one `LatestRun`, and
 * each published result sets the timer for the next check. `loadAhead` then tells the cache which
 * entries are still wanted and fetches the neighbours.
 */
import type { ConversationRef } from '../../../common/account/index.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { LatestRun, Store } from '../../base/index.ts'
import type { CollaborationFileEntry } from '../history/file-entries.ts'
import { accessCheckEveryMs, GalleryImageCache, withdrawnText } from './gallery-image-cache.ts'
import type { ImageGalleryPager } from './image-gallery-pager.ts'

interface Shown {
  entry: CollaborationFileEntry
  url?: string
  error?: string
}

/** Shows the pager's current picture, loads its neighbours ahead, and asks again and again whether it may be seen. */
export class GalleryStore extends Store<{ shown?: Shown }> {
  private readonly cache: GalleryImageCache
  private readonly loads = new LatestRun(this.signal)
  private recalledIds: ReadonlySet<string> = new Set()
  private cancelCheck: (() => void) | undefined

  constructor(
    conversation: ConversationRef,
    readonly pager: ImageGalleryPager,
  ) {
    super({})
    this.cache = new GalleryImageCache(conversation)
  }

  protected override onStart(): void {
    let { current } = this.pager.state
    const followPager = () => {
      // Entries are compared by identity. If only the list or the flags changed, the picture
      // stays, but its neighbours may be new ones.
      const hasMoved = current !== this.pager.state.current
      current = this.pager.state.current
      if (hasMoved) this.show()
      else this.loadAhead()
    }
    this.endWithView(this.pager.start(), this.pager.subscribe(followPager), () => this.cache.retain([]))
    this.show()
  }

  takeRecalls(messageIds: ReadonlySet<string>): void {
    // Only an id that was not in the previous set causes a reload. Going from {a} to {a, b} does,
    // while an equal set built anew does not.
    const isNew = [...messageIds].some(id => !this.recalledIds.has(id))
    this.recalledIds = messageIds
    if (isNew) this.show()
  }

  retry(): void {
    this.cache.invalidate(this.pager.state.current)
    this.set({ shown: undefined })
    this.show()
  }

  private show(reverify = false): void {
    const entry = this.pager.state.current
    const { shown } = this.state
    // While the next picture loads the last one stays, unless there is nothing left of it to see.
    if (shown && shown.entry !== entry && (shown.error || this.isRecalled(shown.entry))) this.set({ shown: undefined })
    // The pending check belongs to the previous result. Left running, it would start a second
    // series of checks beside the new one.
    this.cancelCheck?.()
    void this.loads.run(
      () => this.load(entry, reverify),
      outcome => {
        this.set({ shown: { entry, ...outcome } })
        // Set after an error as well, so a picture that failed is tried again without the user
        // pressing retry.
        this.cancelCheck = this.timers.after(accessCheckEveryMs, () => this.show(true))
        this.loadAhead()
      },
    )
    this.loadAhead()
  }

  private async load(entry: CollaborationFileEntry, reverify: boolean): Promise<Omit<Shown, 'entry'>> {
    // Comes before the cache, so a recalled picture is not shown from there. Failures are returned
    // rather than thrown, and so become part of what is shown.
    if (this.isRecalled(entry)) return { error: withdrawnText }
    try {
      return { url: (await this.cache.load(entry, { reverify })).src }
    } catch (error) {
      return { error: messageOf(error) === withdrawnText ? withdrawnText : '图片暂不可访问，请重试。' }
    }
  }

  private loadAhead(): void {
    const { pager, cache } = this
    const neighbours = [pager.neighbour('before'), pager.neighbour('after')].filter(entry => entry !== undefined)
    // The shown entry can differ from the current one while the next picture loads. It is kept
    // because its url is still on display.
    const wanted = [pager.state.current, this.state.shown?.entry, ...neighbours].filter(entry => entry !== undefined)
    cache.retain(wanted)
    for (const entry of wanted) {
      if (this.isRecalled(entry)) cache.invalidate(entry)
      // One that fails now is loaded again, and says so, when it is turned to.
      else if (neighbours.includes(entry)) cache.load(entry, { background: true }).catch(() => {})
    }
  }

  private isRecalled(entry: CollaborationFileEntry): boolean {
    return this.recalledIds.has(entry.message_id)
  }
}

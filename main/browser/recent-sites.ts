/*
 * Keeps a list of visited origins in memory and writes its changes to a store behind it. Page
 * events lead to `change`, which waits for the stored list, finds the origin's entry, lets an edit
 * function alter the list, and queues a copy of the result for writing. Icons arrive separately
 * and are kept by origin, so one that comes before its entry is picked up by the next visit. Once
 * the owner is no longer valid, nothing more is listed or edited.
 */
import { type BrowserRecent, browserRecentsLimit, findWebOrigin, isBrowsableUrl } from '../../common/browser/index.ts'
import type { Clock } from '../../lib/pure/clock.ts'
import { cutText } from '../../lib/pure/text/cut-text.ts'
import { SerialQueue } from '../../lib/pure/waiting/serial-queue.ts'
import type { Guest } from '../../shell/index.ts'

const longestTitle = 120
const iconLimitBytes = 256 * 1024

interface RecentSitesDependencies {
  load(): Promise<BrowserRecent[]>
  store(entry: BrowserRecent): Promise<void>
  isValid(): boolean
  clock: Clock
}

/** The sites that an account has visited: one entry for each origin, newest first. They are a comfort, so no failure is told. */
export class RecentSites {
  private entries: BrowserRecent[] = []
  /**
   * Set by the first caller and shared by all later ones, so a late load can't overwrite newer
   * entries. A failed load also counts as done: the list then starts empty and isn't loaded again.
   */
  private loaded: Promise<void> | undefined
  /** By origin. */
  private readonly icons = new Map<string, string>()
  private readonly writes = new SerialQueue()
  /** By origin. */
  private readonly unstored = new Map<string, BrowserRecent>()

  constructor(private readonly dependencies: RecentSitesDependencies) {}

  async list(): Promise<BrowserRecent[]> {
    await this.load()
    return this.dependencies.isValid() ? this.entries : []
  }

  follow(guest: Guest): void {
    const { events } = guest
    events.on('navigated', ({ url, status }) => status < 400 && this.remember(url, guest.state.title))
    events.on('navigated-in-page', ({ url, isMainFrame }) => isMainFrame && this.remember(url, guest.state.title))
    events.on('title', title => this.retitle(guest.state.url, oneLine(title)))
    events.on('favicons', urls => this.cacheFavicon(guest, urls))
  }

  private remember(url: string, title: string): Promise<void> {
    return this.change(url, (origin, known) => {
      const icon = this.icons.get(origin) ?? known?.icon
      const entry = { url, title: oneLine(title) || origin, icon, visitedAt: this.dependencies.clock.now() }
      // Visiting A, B and then A again gives A, B: the old entry of A is dropped by identity
      // before the cut to the limit, so a repeat visit pushes nobody out.
      this.entries = [entry, ...this.entries.filter(other => other !== known)].slice(0, browserRecentsLimit)
      return entry
    })
  }

  private retitle(url: string, title: string): Promise<void> {
    // A new title changes the entry in place, without moving it or touching its visit time. An
    // origin without an entry gets none, and an empty title leaves the old one.
    return this.change(url, (_origin, known) =>
      known && title && known.title !== title ? Object.assign(known, { title }) : undefined,
    )
  }

  private async cacheFavicon(guest: Guest, urls: string[]): Promise<void> {
    const origin = findWebOrigin(guest.state.url)
    if (!origin || this.icons.has(origin)) return
    const icon = await readIcon(guest, urls).catch(() => undefined)
    // Checked again because another page of the same origin may have delivered its icon during the
    // fetch; the first to arrive stays. The origin was read before the fetch, so a page that has
    // moved on doesn't give its icon to the next site.
    if (!icon || this.icons.has(origin)) return
    this.icons.set(origin, icon)
    await this.change(origin, (_origin, known) => known && Object.assign(known, { icon }))
  }

  /** Stores the entry that `edit` returns. */
  private async change(
    url: string,
    edit: (origin: string, known: BrowserRecent | undefined) => BrowserRecent | undefined,
  ): Promise<void> {
    const origin = findWebOrigin(url)
    if (!origin) return
    await this.load()
    if (!this.dependencies.isValid()) return
    const known = this.entries.find(entry => findWebOrigin(entry.url) === origin)
    const entry = edit(origin, known)
    // The copy keeps later edits in place from altering a write that is still waiting, and gives
    // each change an identity of its own for `store` to compare.
    if (entry) this.store(origin, { ...entry })
  }

  /** A page can move or rename itself faster than that is stored, so only the last of its waiting changes is. */
  private store(origin: string, entry: BrowserRecent): void {
    this.unstored.set(origin, entry)
    void this.writes.run(async () => {
      if (this.unstored.get(origin) !== entry) return
      // Removed before the write starts, not after: a change that arrives during the write puts
      // its own entry here, and a late removal would discard it unstored.
      this.unstored.delete(origin)
      await this.dependencies.store(entry).catch(() => {})
    })
  }

  private load(): Promise<void> {
    this.loaded ??= this.dependencies.load().then(
      stored => {
        this.entries = stored.filter(({ url }) => isBrowsableUrl(url)).slice(0, browserRecentsLimit)
      },
      () => {},
    )
    return this.loaded
  }
}

function oneLine(title: string): string {
  return cutText(title.replaceAll(/\s+/g, ' ').trim(), longestTitle)
}

/** Fetched by the page and not by this process, so that the address can reach nothing that the page couldn't. */
async function readIcon(guest: Guest, urls: string[]): Promise<string | undefined> {
  const url = urls.find(offered => /^(https?:|data:image\/)/i.test(offered))
  if (!url || /^data:/i.test(url)) return url
  const { status, type, body } = await guest.fetch(url, iconLimitBytes)
  // The parameters go, so `image/svg+xml; charset=utf-8` becomes `image/svg+xml`. An empty type is
  // taken as PNG.
  const mediaType = type.split(';')[0]?.trim() || 'image/png'
  if (status < 200 || status > 299 || !mediaType.startsWith('image/')) return undefined
  return `data:${mediaType};base64,${Buffer.from(body).toString('base64')}`
}

import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { SidebarPage } from '../../../common/workbench/index.ts'
import { dropOldest } from '../../../lib/pure/ring.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { cloudReadMarksOf, keepUnchanged, onWindowEvent, perRevision, Store } from '../../base/index.ts'
import { findWorkspace, readCloudComputers } from '../../remote/index.ts'
import { mergedRefresh, onChangeNotice } from './change-notices.ts'
import { cloudSessionPage } from './cloud-projects.ts'
import { type PageScope, pageKeyOf, readSessionPage } from './read-session-page.ts'

export interface PageState {
  /** All that is loaded so far. */
  data?: SidebarPage
  loading: boolean
  /** Whoever shows it should read it again. */
  stale: boolean
  error: string
  statusFreshness: 'confirmed' | 'stale'
}

interface Slot {
  scope: PageScope
  page: PageState
  /** Its last result met a change and was dropped. */
  wasOvertaken?: boolean
}

const unread: PageState = { loading: false, stale: true, error: '', statusFreshness: 'stale' }
const maxRunningReads = 3
const maxRememberedPages = 200

/** So that the sidebar of the next page has something to show before its own reads. */
const memoryOf = perRevision(() => new Map<string, SidebarPage>())

/** The session lists of the projects, each read page by page once a view asks for it. */
export class SessionCatalog extends Store<{ pages: ReadonlyMap<string, PageState> }> {
  private readonly slots = new Map<string, Slot>()
  private readonly cloudPages = new Map<string, PageState>()
  private readonly memory: Map<string, SidebarPage>
  private readonly requestRefresh = mergedRefresh(this.timers, () => this.invalidate())
  private waiting: { slot: Slot; append: boolean }[] = []
  private running = 0
  private changes = 0
  private search = ''
  private publishDue = false

  constructor(
    private readonly desktop: DesktopApi,
    private readonly revision: number,
  ) {
    super({ pages: new Map() })
    this.memory = memoryOf(revision)
    for (const [key, data] of this.memory) {
      const { projectId, archived, search } = data
      this.slots.set(key, { scope: { projectId, archived, search }, page: { ...unread, data } })
    }
    this.publish()
  }

  protected override onStart(): void {
    this.endWithView(
      onChangeNotice(this.desktop, () => {
        this.changes++
        this.requestRefresh()
      }),
      readCloudComputers(this.revision).subscribe(() => this.renewCloudPages()),
      cloudReadMarksOf(this.revision).subscribe(() => this.renewCloudPages()),
      onWindowEvent('offline', () => this.changeAll({ statusFreshness: 'stale' })),
    )
  }

  page(scope: PageScope): PageState {
    return scope.computerId ? this.cloudPage(scope) : (this.state.pages.get(pageKeyOf(scope)) ?? unread)
  }

  read(scope: PageScope, { append = false, force = false } = {}): void {
    this.forgetOtherSearches(scope.search)
    const slot = this.slots.get(pageKeyOf(scope)) ?? { scope, page: unread }
    const { data, loading, stale } = slot.page
    const isNeeded = append ? data?.nextCursor : force || stale || !data
    if (loading || !isNeeded) return
    this.slots.set(pageKeyOf(scope), slot)
    this.change(slot, { loading: true, error: '' })
    this.waiting.push({ slot, append })
    void this.work()
  }

  invalidate(): void {
    this.changeAll({ stale: true, error: '' })
  }

  private cloudPage(scope: PageScope): PageState {
    const key = JSON.stringify([scope.computerId, pageKeyOf(scope)])
    const known = this.cloudPages.get(key)
    const workspace = findWorkspace(readCloudComputers(this.revision).state, scope.computerId)
    if (known || !workspace) return known ?? unread
    const data = cloudSessionPage(workspace, scope, cloudReadMarksOf(this.revision).state)
    const page: PageState = { data, loading: false, stale: false, error: '', statusFreshness: 'confirmed' }
    this.cloudPages.set(key, page)
    return page
  }

  private renewCloudPages(): void {
    if (this.cloudPages.size === 0) return
    this.cloudPages.clear()
    this.publish()
  }

  private async work(): Promise<void> {
    if (this.running >= maxRunningReads) return
    this.running++
    for (let job = this.waiting.shift(); job && !this.ended; job = this.waiting.shift()) {
      await this.load(job.slot, job.append)
    }
    this.running--
  }

  private async load(slot: Slot, append: boolean): Promise<void> {
    const { desktop, revision, changes } = this
    const held = slot.page.data
    const outcome = await readSessionPage({ desktop, revision, scope: slot.scope, held, append }).then(
      (data): Partial<PageState> => ({ data: keepUnchanged(held, data), statusFreshness: 'confirmed' }),
      (error): Partial<PageState> => ({ error: messageOf(error), statusFreshness: 'stale' }),
    )
    if (this.ended) return
    const metChange = changes !== this.changes
    // Never twice in a row: a running turn announces changes all the time, and the list would wait for its end.
    slot.wasOvertaken = metChange && !slot.wasOvertaken
    this.change(slot, { ...(!slot.wasOvertaken && outcome), loading: false, stale: false })
    if (metChange) this.requestRefresh()
    // One search would push out every list that is worth remembering.
    if (slot.page.data && !slot.scope.search) this.memory.set(pageKeyOf(slot.scope), slot.page.data)
    dropOldest(this.memory, maxRememberedPages)
  }

  /** A search asks once for each project. The next one must not wait behind those reads. */
  private forgetOtherSearches(search: string): void {
    if (!search || search === this.search) return
    this.search = search
    const isOver = ({ scope }: Slot) => scope.search !== '' && scope.search !== search
    this.waiting = this.waiting.filter(({ slot }) => !isOver(slot))
    for (const [key, slot] of this.slots) {
      if (isOver(slot)) this.slots.delete(key)
    }
  }

  private changeAll(patch: Partial<PageState>): void {
    this.changes++
    for (const slot of this.slots.values()) this.change(slot, patch)
  }

  /** Hundreds of lists may change in one go, and the views hear of it once. */
  private change(slot: Slot, patch: Partial<PageState>): void {
    slot.page = { ...slot.page, ...patch }
    if (!this.publishDue) queueMicrotask(() => this.publish())
    this.publishDue = true
  }

  private publish(): void {
    this.publishDue = false
    this.set({ pages: new Map([...this.slots].map(([key, { page }]) => [key, page])) })
  }
}

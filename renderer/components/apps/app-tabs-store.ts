/*
 * Keeps the open app tabs of a project, decides which pages stay mounted and writes the order of
 * the tabs to the desktop. Most changes are worked out by the functions of tab-rules and handed to
 * show, which saves a changed order and mounts a page at its first showing. Opening does nothing
 * until load has had an answer, good or bad. Closing, retrying and leaving first go through
 * confirmDiscard, which asks the guards that were registered for the apps.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { normalizeAppsLayout } from '../../../common/workbench/index.ts'
import { Emitter, type Unsubscribe } from '../../../lib/pure/emitter.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { type AppGuard, askDesktop, LatestRun, type Navigation, type Point, Store } from '../../base/index.ts'
import type { AppDefinition, AppId, AppOpenRequest, AppTabId } from './app-catalog.ts'
import { type AppTabsState, activateTab, closeTabs, moveTab, openTab } from './tab-rules.ts'

interface WorkspaceState extends AppTabsState {
  loaded: boolean
  error: string
  /** The tabs that were shown once. Their pages live until the tab closes. */
  mounted: AppId[]
  /** The one tab that the Tab key stops at. */
  focusTarget: AppTabId
  requests: Partial<Record<AppId, AppOpenRequest>>
  menu: (Point & { id: AppId }) | null
}

interface AppTabsDependencies {
  desktop: DesktopApi
  registry: readonly AppDefinition[]
  accountRevision: number
  projectId: string | null
  registerLeaveGuard: Navigation['registerLeaveGuard']
  confirm: (question: string) => boolean
}

/** The app tabs of one account and project. Only their order is stored. */
export class AppTabsStore extends Store<WorkspaceState> {
  /** `focus` asks for the keyboard's focus on `focusTarget`, once that is drawn. */
  readonly notices = new Emitter<{ focus: [] }>()
  /**
   * Keyed by the guard and not by the app, so one app can have several at once.
   */
  private readonly guards = new Map<AppGuard, AppId>()
  private readonly reads = new LatestRun(this.signal)
  private readonly writes = new SerialQueue()
  private serial = 0
  private handledSerial?: number

  constructor(private readonly dependencies: AppTabsDependencies) {
    super({
      tabs: [],
      active: 'navigation',
      recent: [],
      loaded: false,
      error: '',
      mounted: [],
      focusTarget: 'navigation',
      requests: {},
      menu: null,
    })
  }

  protected override onStart(): void {
    // The tabs are read when the guard is asked, so it covers those that are open at that moment.
    this.endWithView(this.dependencies.registerLeaveGuard(() => this.confirmDiscard(this.state.tabs)))
  }

  findApp(id: AppTabId): AppDefinition | undefined {
    return this.dependencies.registry.find(({ appId }) => appId === id)
  }

  async load(): Promise<void> {
    const { desktop, projectId, accountRevision: revision } = this.dependencies
    await this.reads.run(
      () => askDesktop(() => desktop.appsLayout({ projectId, revision }), '应用标签布局暂不可用。'),
      result => {
        // A failed read counts as loaded too, so tabs can be opened beside the message. The tabs
        // are left as they were.
        if (!result.ok) return this.set({ loaded: true, error: result.message })
        // A stored app that the registry doesn't know gets no tab, since there is no definition to
        // load its page from.
        const tabs = normalizeAppsLayout(result.value).apps.filter(id => this.findApp(id))
        this.set({ tabs, active: 'navigation', recent: [], focusTarget: 'navigation', loaded: true, error: '' })
      },
    )
  }

  /** The view loads again whatever isn't loaded. */
  retry(): void {
    if (!this.confirmDiscard(this.state.tabs)) return
    // The tabs stay listed until the next read answers, but none of their pages stays mounted.
    this.set({ loaded: false, mounted: [], active: 'navigation', focusTarget: 'navigation' })
  }

  activate(id: AppTabId): void {
    this.show(activateTab(this.state, id))
    // Read back after show, so the focus follows what activateTab decided and not simply the id
    // that was passed in.
    this.focus(this.state.active)
  }

  open(appId: AppId, section?: string): void {
    if (!this.state.loaded || !this.findApp(appId)) return
    // The new serial tells a second request for the same section from the first. Without a
    // section, the app's former request stays in place.
    if (section) this.set({ requests: { ...this.state.requests, [appId]: { appId, section, serial: ++this.serial } } })
    this.show(openTab(this.state, appId))
    this.focus(appId)
  }

  /** A request from outside, which is handled once however often it is handed in. */
  handle({ appId, section, serial }: AppOpenRequest): void {
    if (serial === this.handledSerial) return
    this.handledSerial = serial
    if (appId === 'navigation') this.show(activateTab(this.state, appId))
    else this.open(appId, section)
  }

  /** `holdsFocus`: the keyboard's focus lies in one of these tabs or in its page. */
  close(ids: AppId[], holdsFocus = false): void {
    const { active, focusTarget, menu, mounted, requests } = this.state
    // One question covers all the ids, and a no leaves every one of them open.
    if (!this.confirmDiscard(ids)) return
    const isClosed = (id: string) => ids.some(closed => closed === id)
    const next = closeTabs(this.state, ids)
    // Has to come before show, which reads mounted again and may add the tab that becomes active.
    // Set afterwards, this older list would take that page out again.
    this.set({
      mounted: mounted.filter(id => !isClosed(id)),
      requests: Object.fromEntries(Object.entries(requests).filter(([id]) => !isClosed(id))),
    })
    this.show(next)
    // The focus goes to the new active tab if the caller held it, or if the former active tab or
    // focus target was closed. Otherwise an open menu, which show has just removed, gives it back
    // to the tab that was the target.
    if (holdsFocus || isClosed(active) || isClosed(focusTarget)) this.focus(next.active)
    else if (menu) this.focus(focusTarget)
  }

  move(moved: AppId, target: AppId, side: 'before' | 'after'): void {
    this.show({ ...this.state, tabs: moveTab(this.state.tabs, moved, target, side) })
  }

  focus(focusTarget: AppTabId): void {
    // Set before the notice, because the strip's effect reads the target from the state.
    this.set({ focusTarget })
    this.notices.emit('focus')
  }

  setMenu(menu: WorkspaceState['menu']): void {
    this.set({ menu })
  }

  registerGuard(appId: AppId, guard: AppGuard): Unsubscribe {
    this.guards.set(guard, appId)
    return () => void this.guards.delete(guard)
  }

  private show({ tabs, active, recent }: AppTabsState): void {
    const { mounted } = this.state
    // Compares the arrays themselves, not their contents. A rule that leaves the order alone has
    // to return the same array, or the unchanged order is written again.
    if (tabs !== this.state.tabs) void this.save(tabs)
    // Navigation is never mounted. An app is added when it first becomes active and not again
    // later, so mounted lists the pages in the order of their first showing.
    const isFirstShown = active !== 'navigation' && !mounted.includes(active)
    this.set({ tabs, active, recent, mounted: isFirstShown ? [...mounted, active] : mounted, menu: null })
  }

  private async save(apps: AppId[]): Promise<void> {
    const { desktop, projectId, accountRevision: revision } = this.dependencies
    const write = () => desktop.appsLayout({ projectId, revision, layout: { version: 1, apps } })
    // The queue lets one write finish before the next begins, so an older order can't overwrite a
    // newer one. A success also clears the message of an earlier failure.
    const result = await this.writes.run(() => askDesktop(write, '标签布局未保存。'))
    this.set({ error: result.ok ? '' : result.message })
  }

  /**
   * Answers whether these tabs may go, and asks only if a guard reports changes. With changes in
   * sandbox and none in skills, the question names sandbox alone.
   */
  private confirmDiscard(ids: AppId[]): boolean {
    const guardsOf = (id: AppId) => [...this.guards].flatMap(([guard, appId]) => (appId === id ? [guard] : []))
    const changed = ids.filter(id => guardsOf(id).some(guard => guard.hasChanges()))
    if (changed.length === 0) return true
    const titles = changed.map(id => this.findApp(id)?.title ?? '应用').join('、')
    if (!this.dependencies.confirm(`${titles}有未保存或未提交的内容，放弃这些内容？`)) return false
    // Reached only after a yes. It tells all guards of a changed app to discard, even one that
    // reported no changes itself.
    for (const guard of changed.flatMap(guardsOf)) guard.discard()
    return true
  }
}

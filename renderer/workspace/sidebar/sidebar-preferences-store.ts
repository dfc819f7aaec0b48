/*
 * Keeps the sidebar's preferences in memory and writes them to the desktop with a delay. A sidebar
 * calls `observe`, which loads the record once; setters then change the state at once and start a
 * 350 ms timer that ends in `save`. Until a read has succeeded nothing is written, and changes
 * made by then are merged into the record when it arrives.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { emptySidebarPreferences, type SidebarPreferences, withNewestEntry } from '../../../common/projects/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop, type CancelTimer, perRevision, SaveLoop, Store } from '../../base/index.ts'

interface PreferencesState {
  value: SidebarPreferences
  /** The read has ended, well or badly. */
  ready: boolean
  error: string
}

export type SidebarView = keyof SidebarPreferences['scroll']

const saveDelayMs = 350

/** It outlasts a sidebar, so that the one on the next page opens as this one was left. */
export const sidebarPreferencesOf = perRevision(revision => new SidebarPreferencesStore(window.desktop, revision))

/** Which projects are unfolded, where the lists stand, and the last session of each project. */
export class SidebarPreferencesStore extends Store<PreferencesState> {
  private readonly saves: SaveLoop
  /**
   * Set only by a successful read, unlike `ready`. It holds back every save, since writing the
   * empty defaults would wipe the stored record.
   */
  private loaded = false
  private changedEarly = false
  private cancelSave?: CancelTimer
  private recordedSession?: string

  constructor(
    private readonly desktop: DesktopApi,
    private readonly revision: number,
  ) {
    super({ value: emptySidebarPreferences(), ready: false, error: '' })
    // Reads the state when the write runs, so it sends the newest value, not the one that started
    // the timer.
    const write = () => desktop.workbench({ kind: 'sidebarPreferences', revision, value: this.state.value })
    this.saves = new SaveLoop({
      write: () => askDesktop(write, '侧栏偏好尚未保存'),
      onSettled: result => this.set({ error: result.ok ? '' : result.message }),
    })
  }

  /** Called by a sidebar when it is shown. The returned function saves at once. */
  observe(): Unsubscribe {
    void this.retry()
    return () => void this.save()
  }

  retry(): Promise<void> {
    return this.loaded ? this.save() : this.load()
  }

  setFlag(map: 'collapsed' | 'expanded', key: string, flag: boolean): void {
    const flags = this.state.value[map]
    // A missing key differs from false, so an explicit false is stored too and can override a
    // group that is folded by default.
    if (flags[key] !== flag) this.update({ [map]: withNewestEntry(flags, key, flag) })
  }

  /** A move to another session unfolds its project. The first one shown leaves the tree as the user had folded it. */
  recordOpenSession(projectKey: string, sessionId: string): void {
    // A session shown before the read has ended is not remembered, so the next one still counts as
    // the first.
    if (!this.state.ready || sessionId === this.recordedSession) return
    const isMove = this.recordedSession !== undefined
    this.recordedSession = sessionId
    if (isMove) this.setFlag('collapsed', projectKey, false)
    const { recent } = this.state.value
    if (recent[projectKey] !== sessionId) this.update({ recent: withNewestEntry(recent, projectKey, sessionId) })
  }

  setScroll(view: SidebarView, top: number): void {
    const { scroll } = this.state.value
    if (scroll[view] !== top) this.update({ scroll: { ...scroll, [view]: top } })
  }

  private update(patch: Partial<SidebarPreferences>): void {
    this.set({ value: { ...this.state.value, ...patch } })
    this.changedEarly ||= !this.loaded
    this.saves.markChanged()
    // Each change restarts the delay, so a burst such as scrolling ends in one save.
    this.cancelSave?.()
    this.cancelSave = this.timers.after(saveDelayMs, () => void this.save())
  }

  private async load(): Promise<void> {
    const read = () => this.desktop.workbench({ kind: 'sidebarPreferences', revision: this.revision })
    const result = await askDesktop(read, '侧栏偏好暂时无法读取')
    // Two reads can overlap when `retry` is called again. The first success wins; a later answer
    // would overwrite changes made since.
    if (this.loaded) return
    // The sidebar becomes usable with the defaults, while `loaded` stays false so that the next
    // `retry` reads again.
    if (!result.ok) return this.set({ ready: true, error: result.message })
    this.loaded = true
    const stored = result.value.sidebarPreferences ?? emptySidebarPreferences()
    this.set({ value: this.changedEarly ? merged(stored, this.state.value) : stored, ready: true, error: '' })
    await this.save()
  }

  private async save(): Promise<void> {
    this.cancelSave?.()
    if (this.loaded) await this.saves.save()
  }
}

/**
 * Local entries win key by key: stored {a: false, b: false} with local {b: true} gives {a: false,
 * b: true}. Scroll positions are taken whole from the local side.
 */
function merged(stored: SidebarPreferences, local: SidebarPreferences): SidebarPreferences {
  return {
    collapsed: overlaid(stored.collapsed, local.collapsed),
    expanded: overlaid(stored.expanded, local.expanded),
    recent: overlaid(stored.recent, local.recent),
    scroll: local.scroll,
  }
}

function overlaid<Value>(older: Record<string, Value>, newer: Record<string, Value>): Record<string, Value> {
  // Adds the newer entries one by one in their own order, so they end up as the most recent and
  // the size limit drops older ones first.
  return Object.entries(newer).reduce((all, [key, value]) => withNewestEntry(all, key, value), older)
}

import type { DesktopApi } from '../../../common/bridge/index.ts'
import { type SessionShortcutsRecord, validateSessionShortcuts } from '../../../common/projects/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop } from '../ask-desktop.ts'
import { SaveLoop, Store } from '../store/index.ts'
import { onWindowEvent } from '../window-events.ts'
import {
  pinIndexOf,
  type SessionPin,
  type ShortcutTarget,
  withPinMoved,
  withPinToggled,
  withSeen,
} from './session-shortcuts.ts'

interface ShortcutsState {
  value: SessionShortcutsRecord
  /** Nothing can be changed before, so that a record that couldn't be read is never written over. */
  loaded: boolean
  error: string
}

const key = 'sidebar-session-shortcuts-v1'

/** The sessions that are pinned to the collapsed rail, and the outdated statuses that the user has looked at. */
export class SessionShortcutsStore extends Store<ShortcutsState> {
  private readonly saves: SaveLoop
  private loading = false
  private observers = 0
  private stopRetrying?: Unsubscribe

  constructor(
    private readonly desktop: DesktopApi,
    private readonly revision: number,
  ) {
    super({ value: { version: 1, pins: [], seen: {} }, loaded: false, error: '' })
    this.saves = new SaveLoop({
      write: () => askDesktop(() => desktop.businessDraft({ kind: 'write', key, revision, value: this.state.value })),
      onSettled: ({ ok }) => this.set({ error: ok ? '' : '快捷入口设置暂未保存，请稍后重试。' }),
    })
  }

  observe(): Unsubscribe {
    this.observers++
    if (this.observers === 1) this.stopRetrying = onWindowEvent('focus', () => this.retry())
    // Rows come and go while a list scrolls, and must not each repeat a read that has failed.
    if (this.observers === 1 || !this.state.error) void this.restore()
    return () => {
      this.observers--
      if (this.observers === 0) this.stopRetrying?.()
    }
  }

  async retry(): Promise<void> {
    if (!this.state.loaded) return this.restore()
    // With nothing to save, the refusal of a pin would stay for good.
    this.set({ error: '' })
    await this.saves.save()
  }

  togglePin(pin: SessionPin): void {
    if (!this.state.loaded) return
    const value = withPinToggled(this.state.value, pin)
    if (value) this.change(value)
    else this.set({ error: '固定会话已达到上限，请先取消不再需要的入口。' })
  }

  /** For a new session, which gets its thread's id with its first message. */
  movePin(target: ShortcutTarget, session: { id: string; name?: string }): void {
    const value = this.state.loaded && withPinMoved(this.state.value, target, session)
    if (value) this.change(value)
  }

  removePin(target: ShortcutTarget): void {
    const { loaded, value } = this.state
    const index = pinIndexOf(value, target)
    if (loaded && index >= 0) this.change({ ...value, pins: value.pins.toSpliced(index, 1) })
  }

  seen(shortcutKey: string, signature: string): void {
    const { loaded, value } = this.state
    if (loaded && value.seen[shortcutKey] !== signature) this.change(withSeen(value, shortcutKey, signature))
  }

  private async restore(): Promise<void> {
    if (this.loading || this.state.loaded) return
    this.loading = true
    const result = await askDesktop(() => this.desktop.businessDraft({ kind: 'read', key, revision: this.revision }))
    this.loading = false
    const value = result.ok && (result.value ?? this.state.value)
    if (validateSessionShortcuts(value)) this.set({ value, loaded: true, error: '' })
    else this.set({ error: '快捷入口设置暂时无法读取，请稍后重试。' })
  }

  private change(value: SessionShortcutsRecord): void {
    this.set({ value })
    this.saves.markChanged()
    void this.saves.save()
  }
}

/*
 * Holds the marks that the user has set on conversations of one kind, and saves them as a desktop
 * draft. The start triggers `load`, and until that succeeds `ready` stays false: no mark can be
 * set and no conversation may count as read. After that the state in memory leads, and
 * `markUnread` writes the whole value back.
 */
import type { ConversationRef } from '../../../common/account/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { askDesktop, Store } from '../../base/index.ts'

interface ListPreferences {
  pinned: string[]
  /** Friendships or groups that the user has marked unread. */
  unread: string[]
}

interface ListPreferencesDependencies {
  kind: ConversationRef['kind']
  revision: number
  onError: (message: string) => void
}

/** The user's own marks on conversations. They stay on this computer. */
export class ConversationListPreferences extends Store<{ value: ListPreferences; ready: boolean }> {
  constructor(private readonly dependencies: ListPreferencesDependencies) {
    super({ value: { pinned: [], unread: [] }, ready: false })
  }

  /**
   * Reading and writing must share this address. The kind in the key keeps the marks of different
   * kinds apart.
   */
  private get address() {
    return { key: `${this.dependencies.kind}-conversation-list-preferences`, revision: this.dependencies.revision }
  }

  protected override onStart(): void {
    void this.load()
  }

  /** No read cursor moves before it is known whether the user wants the conversation to stay unread. */
  canMarkRead(id: string): boolean {
    return this.state.ready && !this.state.value.unread.includes(id)
  }

  async markUnread(id: string, isUnread: boolean): Promise<void> {
    const { value: before, ready } = this.state
    // Writing before the load is done would replace the saved marks with an almost empty list.
    if (!ready || before.unread.includes(id) === isUnread) return
    const others = before.unread.filter(other => other !== id)
    const value = { ...before, unread: isUnread ? [...others, id] : others }
    // Shown before the write is answered. If the write fails, the error is reported and the mark
    // stays in the state.
    this.set({ value })
    const answer = await askDesktop(() => window.desktop.businessDraft({ kind: 'write', ...this.address, value }))
    if (!answer.ok && !this.ended) this.dependencies.onError(answer.message)
  }

  private async load(): Promise<void> {
    const answer = await askDesktop(() => window.desktop.businessDraft({ kind: 'read', ...this.address }))
    if (this.ended) return
    if (!answer.ok) return this.dependencies.onError(answer.message)
    const { pinned, unread } = fieldsOf(answer.value)
    this.set({ value: { pinned: distinctTexts(pinned), unread: distinctTexts(unread) }, ready: true })
  }
}

/**
 * Saved data may have any shape: `['a', 3, 'a']` becomes `['a']`, and what isn't an array becomes
 * an empty list.
 */
function distinctTexts(list: unknown): string[] {
  return Array.isArray(list) ? [...new Set(list.filter(item => typeof item === 'string'))] : []
}

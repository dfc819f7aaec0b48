import { failureText } from '../../../lib/pure/text/message-of.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { type CancelTimer, perRevision, Store } from '../../base/index.ts'
import {
  type CloudAttachmentEntry,
  type CloudDraft,
  type ComposerSettings,
  emptyDraft,
  filledUp,
  hasInput,
  joinedBy,
} from './draft-rules.ts'
import { type CloudDrafts, StoredDrafts } from './stored-drafts.ts'

/** What is typed while a new session is made belongs to that one, though another still shows. */
interface EarlyDraft {
  shownKey: string
  /** Where it is kept: `earlyKey`, until the new session is there. */
  key: string
  /** Enter came before the session did. */
  sentWith?: ComposerSettings
}

interface DraftsState {
  drafts: CloudDrafts
  early?: EarlyDraft
  /** The first attempt to restore them has ended, well or badly. */
  ready: boolean
  error: string
}

const earlyKey = 'new'
const saveDelayMs = 350

/** What is being written in each cloud session of an account. It outlasts the view, and through its saves the window. */
export class CloudDraftsStore extends Store<DraftsState> {
  private readonly stored: StoredDrafts
  private readonly jobs = new SerialQueue()
  /** Nothing is saved before, so that drafts that couldn't be read are never written over. */
  private isRestored = false
  private isUnsaved = false
  private cancelSave?: CancelTimer

  constructor(revision: number) {
    super({ drafts: new Map(), ready: false, error: '' })
    this.stored = new StoredDrafts(revision)
  }

  of(key: string): CloudDraft {
    return this.state.drafts.get(key) ?? emptyDraft
  }

  /** Of the draft that the composer of that session holds. */
  keyInComposer(shownKey: string): string {
    const { early } = this.state
    return early?.shownKey === shownKey ? early.key : shownKey
  }

  typeAhead(shownKey: string): void {
    this.set({ early: { shownKey, key: earlyKey } })
  }

  sendOnceOpen(sentWith: ComposerSettings | undefined): void {
    const { early } = this.state
    if (early) this.set({ early: { ...early, sentWith } })
  }

  /** Takes the new session's key. Without one there will be none, and the words join the draft that was left. */
  placeEarlyDraft(createdKey?: string): void {
    const { early } = this.state
    if (early?.key !== earlyKey) return
    this.append(earlyKey, createdKey ?? early.shownKey)
    this.set({ early: createdKey ? { ...early, key: createdKey } : undefined })
  }

  /** Moves a draft behind another one. */
  append(from: string, to: string): void {
    const moved = this.of(from)
    if (!hasInput(moved)) return
    this.change(from, () => emptyDraft)
    this.change(to, draft => joinedBy(draft, moved))
  }

  /** Once the new session shows. Returns the settings of a message that waits for it. */
  endTypingAhead(createdKey: string): ComposerSettings | undefined {
    const { early } = this.state
    if (early?.key !== createdKey) return undefined
    this.set({ early: undefined })
    return early.sentWith
  }

  restore(): Promise<void> {
    return this.jobs.run(() => this.restoreOnce())
  }

  change(key: string, apply: (draft: CloudDraft) => CloudDraft): void {
    const drafts = new Map(this.state.drafts)
    drafts.delete(key)
    this.set({ drafts: drafts.set(key, apply(this.of(key))) })
    this.isUnsaved = true
    this.cancelSave?.()
    this.cancelSave = this.timers.after(saveDelayMs, () => this.save())
  }

  /** Until a draft is saved next. */
  report(error: string): void {
    this.set({ error })
  }

  /** In whichever draft it is by now. */
  changeAttachment(entryKey: string, patch: Partial<CloudAttachmentEntry>): void {
    const [key] = [...this.state.drafts].find(([, { files }]) => files.some(file => file.key === entryKey)) ?? []
    const patched = (file: CloudAttachmentEntry) => (file.key === entryKey ? { ...file, ...patch } : file)
    if (key) this.change(key, draft => ({ ...draft, files: draft.files.map(patched) }))
  }

  /** A new session gets another id with its first message. */
  move(from: string, to: string): void {
    const moved = this.of(from)
    const { early } = this.state
    if (early?.shownKey === from) this.set({ early: { ...early, shownKey: to } })
    this.change(from, () => emptyDraft)
    this.change(to, draft => filledUp(draft, moved))
  }

  /** Returns whether it worked. If not, `error` says why. */
  save(): Promise<boolean> {
    return this.flush().then(
      () => true,
      () => false,
    )
  }

  /** Before a cloud session is left. Rejects with the words to show. */
  flush(): Promise<void> {
    this.cancelSave?.()
    return this.jobs.run(async () => {
      if (!this.isUnsaved) return
      await this.restoreOnce()
      if (!this.isRestored) throw new Error('草稿尚未恢复，请稍后重试。')
      await this.write()
    })
  }

  private async restoreOnce(): Promise<void> {
    if (this.isRestored) return
    try {
      const drafts = new Map(await this.stored.read())
      for (const [key, typed] of this.state.drafts) drafts.set(key, filledUp(typed, drafts.get(key) ?? emptyDraft))
      this.isRestored = true
      this.set({ drafts, ready: true, error: '' })
    } catch (failure) {
      this.set({ ready: true, error: failureText(failure, '草稿恢复未完成') })
    }
  }

  private async write(): Promise<void> {
    this.isUnsaved = false
    try {
      await this.stored.write(this.state.drafts)
      this.set({ error: '' })
    } catch (failure) {
      this.isUnsaved = true
      this.set({ error: failureText(failure, '草稿尚未保存') })
      throw failure
    }
  }
}

export const cloudDraftsOf = perRevision(revision => new CloudDraftsStore(revision))

import type { Unsubscribe } from '../../../../lib/pure/emitter.ts'
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import { registerLeaveGuard } from '../../../base/index.ts'
import { DraftWriteScheduler } from './draft-write-scheduler.ts'
import { type ComposerDraftRecord, StoredDraft } from './stored-draft.ts'

interface DraftKeeperDependencies {
  draftKey?: string
  legacyDraftKey?: string
  /** Nothing until the draft is restored. */
  record: () => ComposerDraftRecord | undefined
  onError: (message: string) => void
}

/** Decides when a composer's draft is read and written. Without a key it does neither. */
export class DraftKeeper {
  private stored?: StoredDraft
  private arriving: File[] = []
  private closed = false
  private readonly scheduler = new DraftWriteScheduler({
    write: () => this.write(),
    onError: error => this.dependencies.onError(`草稿保存失败：${messageOf(error)}`),
  })

  constructor(private readonly dependencies: DraftKeeperDependencies) {}

  /** Returns the function that closes it, with a last write. */
  start(): Unsubscribe {
    const listening = new AbortController()
    const { signal } = listening
    // The scheduler reports a failure itself.
    const savePending = () => this.scheduler.flushPending().catch(() => {})
    // Once the window has agreed to a quit, the desktop takes no more drafts.
    const unregister = registerLeaveGuard(() => savePending().then(() => true))
    window.addEventListener('pagehide', savePending, { signal })
    window.addEventListener('beforeunload', savePending, { signal })
    document.addEventListener('visibilitychange', () => document.hidden && savePending(), { signal })
    return () => {
      unregister()
      listening.abort()
      this.closed = true
      const lastWrite = this.scheduler.flushPending()
      // One that never restored has written nothing, and must not hide the write that it was waiting for.
      if (this.dependencies.record()) this.stored?.handOver(lastWrite)
    }
  }

  /** Binds the draft to the account that is signed in, and returns its revision. */
  async open(): Promise<number> {
    const snapshot = await window.desktop.snapshot()
    if (!snapshot.ok || snapshot.value.account.status !== 'signed-in') throw new Error('请先登录')
    const { revision } = snapshot.value.account
    const { draftKey } = this.dependencies
    if (draftKey) this.stored = new StoredDraft(draftKey, revision)
    return revision
  }

  async read(): Promise<Partial<ComposerDraftRecord>> {
    return (await this.stored?.read(this.dependencies.legacyDraftKey)) ?? {}
  }

  /** The file stays staged until `endStaging`, even if records are written without it. */
  async stage(file: File): Promise<void> {
    this.arriving.push(file)
    await this.stored?.stage(file)
  }

  endStaging(): void {
    this.arriving = []
  }

  schedule(): void {
    if (!this.closed) this.scheduler.schedule()
  }

  /** An upload may outlast its composer and still ask for this. By then the record belongs to the next one. */
  async flush(): Promise<void> {
    if (!this.closed) await this.scheduler.flush()
  }

  private async write(): Promise<void> {
    const record = this.dependencies.record()
    if (record) await this.stored?.write(record, this.arriving)
  }
}

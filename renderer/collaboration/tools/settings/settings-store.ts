import type { ConversationRef } from '../../../../common/account/index.ts'
import { keepUnchanged, LatestRun, Store } from '../../../base/index.ts'
import { actionErrorText, isRefused } from '../../service/failures.ts'
import {
  type ConversationPreferences,
  type PreferenceChange,
  readConversationPreferences,
  writeConversationPreference,
} from '../../service/preferences.ts'
import { startCollaborationPoller } from '../../sync/poller.ts'

const pollEveryMs = 5000

interface SettingsDependencies {
  conversation: ConversationRef
  onPreferences: (record: ConversationPreferences) => void
  onChanged: () => void
}

interface SettingsState {
  record?: ConversationPreferences
  /** As it is being edited. */
  remark: string
  writing?: PreferenceChange['field']
  error: string
}

/** The user's preferences for one conversation, which the service keeps. */
export class SettingsStore extends Store<SettingsState> {
  private readonly reads = new LatestRun(this.signal)
  /** Why the last read failed: told once, and until one succeeds. */
  private readFailure = ''

  constructor(private readonly dependencies: SettingsDependencies) {
    super({ remark: '', error: '' })
  }

  /** Polls until the returned function is called, since another device may change them; or only until they are known. */
  watch({ untilKnown = false } = {}): () => void {
    const { conversation } = this.dependencies
    const poll = async (signal: AbortSignal) => {
      await this.read(signal)
      if (untilKnown) stop()
    }
    const stop = startCollaborationPoller(poll, pollEveryMs, { scope: conversation })
    return stop
  }

  async reload(): Promise<void> {
    // The failure is shown already.
    await this.read(this.signal).catch(() => {})
  }

  editRemark(remark: string): void {
    this.set({ remark })
  }

  /** The empty text clears it. */
  showError(error: string): void {
    this.set({ error })
  }

  /** Also after a refusal the controls show what the service has, and stay disabled until its revisions are known. */
  async setConversationPreference(change: PreferenceChange): Promise<void> {
    const { record, writing } = this.state
    if (!record || writing) return
    this.set({ writing: change.field, error: '' })
    await writeConversationPreference(this.dependencies.conversation, record, change).catch(failure =>
      this.showError(actionErrorText(failure)),
    )
    if (this.ended) return
    this.dependencies.onChanged()
    await this.reload()
    this.set({ writing: undefined })
  }

  private async read(signal: AbortSignal): Promise<void> {
    try {
      await this.reads.run(
        () => readConversationPreferences(this.dependencies.conversation, signal),
        record => this.take(record),
      )
    } catch (failure) {
      if (!signal.aborted) this.failToRead(failure)
      throw failure
    }
  }

  private failToRead(failure: unknown): void {
    const text = actionErrorText(failure)
    const { record, error } = this.state
    const isNew = text !== this.readFailure
    this.readFailure = text
    this.set({ record: isRefused(failure) ? undefined : record, error: isNew ? text : error })
  }

  private take(record: ConversationPreferences): void {
    const { record: known, remark, error } = this.state
    if (record.conversation_id !== this.dependencies.conversation.id) return
    this.set({
      error: error === this.readFailure ? '' : error,
      record: keepUnchanged(known, record),
      remark: record.remark === known?.remark ? remark : (record.remark ?? ''),
    })
    this.readFailure = ''
    this.dependencies.onPreferences(record)
  }
}

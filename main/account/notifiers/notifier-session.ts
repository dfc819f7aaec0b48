import {
  type BusinessChange,
  type BusinessChangesEvent,
  type ConversationRef,
  conversationKey,
  type DesktopNotice,
  isConversationRef,
  isMessageId,
} from '../../../common/account/index.ts'
import { isForegroundPresence, type WindowPresence } from '../../../common/presence.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import { isDamagedFileError } from '../../core/index.ts'
import type { AccountDrafts } from '../account-drafts.ts'
import { type BackgroundRequests, UnexpectedStatusError } from '../business/background-requests.ts'
import { ConversationReads } from './conversation-reads.ts'
import { isStale, NoticeBacklog, type PendingNotice } from './notice-backlog.ts'
import type { NotificationSettingsCache } from './notification-settings-cache.ts'

export interface NotifierOutput {
  presence(): WindowPresence
  unread(count: number): void
  show(notice: DesktopNotice, mode: 'in-app' | 'system', silent: boolean): void
  clear(conversation?: ConversationRef): void
}

export interface NotifierSessionDependencies {
  drafts: AccountDrafts
  clock: Clock
  output: NotifierOutput
}

const stateKey = 'desktop-notifications-v1'
const drainDelayMs = 350
const retryDelayMs = 15_000
const summaryIntervalMs = 60_000
const soundIntervalMs = 10_000
const withdrawingChanges = ['read', 'permission', 'removed', 'recalled', 'preference']
const goneStatuses = [403, 404, 410]
const titles = { direct: '收到一条私聊消息', group: '群聊有新消息' }

/** The notifier's work under one account revision. */
export class NotifierSession {
  /** Fails when the stored state can't be read. */
  readonly ready: Promise<void>
  readonly reads: ConversationReads
  readonly backlog = new NoticeBacklog()
  viewing: ConversationRef | null = null
  private readonly timers = new Timers()
  private readonly quietAfterSound = new Map<string, Cooldown>()
  private isSummaryDue = true
  private summaryPause: Cooldown | undefined
  private isDrainUnderWay = false

  constructor(
    readonly requests: BackgroundRequests,
    private readonly settings: NotificationSettingsCache,
    private readonly dependencies: NotifierSessionDependencies,
  ) {
    this.reads = new ConversationReads(requests)
    this.ready = this.load()
  }

  /** Fails when the state can't be saved, so that the feed brings the page again. */
  async receive({ page, baseline }: BusinessChangesEvent): Promise<void> {
    await this.ready
    if (!this.requests.isCurrent) return
    if (page?.reset_required) this.withdrawAll()
    for (const change of page?.items ?? []) this.takeIn(change, !baseline)
    const hasNews = page !== undefined && (page.reset_required || page.items.length > 0)
    this.isSummaryDue ||= hasNews || baseline === true || !this.summaryPause?.isRunning
    if (hasNews) await this.save()
    this.scheduleDrain(drainDelayMs)
  }

  close(): void {
    this.timers.close()
    this.requests.close()
  }

  private async load(): Promise<void> {
    const stored = await this.dependencies.drafts.action({ kind: 'read', key: stateKey }).catch(error => {
      // Waiting for a damaged file would silence the notices for good. The store keeps a copy when it is replaced.
      if (!isDamagedFileError(error)) throw error
      return null
    })
    this.backlog.load(stored, this.now())
    this.scheduleDrain(drainDelayMs)
  }

  private async save(): Promise<void> {
    if (!this.requests.isCurrent) return
    await this.dependencies.drafts.action({ kind: 'write', key: stateKey, value: this.backlog.toRecord() })
  }

  private takeIn({ entity_type, entity_id, change_kind, message_id }: BusinessChange, isNews: boolean): void {
    const conversation = { kind: entity_type, id: entity_id }
    if (!isConversationRef(conversation)) return
    if (withdrawingChanges.includes(change_kind)) {
      this.backlog.withdraw(conversation)
      this.dependencies.output.clear(conversation)
    } else if (isNews && change_kind === 'updated' && isMessageId(message_id)) {
      this.backlog.add({ conversation, messageId: message_id, received: this.now() })
    }
  }

  private withdrawAll(): void {
    this.backlog.withdrawAll()
    this.dependencies.output.clear()
  }

  /** The delay lets a burst of messages become one notice, and one that is read at once become none. */
  private scheduleDrain(delayMs: number): void {
    const hasWork = this.isSummaryDue || this.backlog.waiting.length > 0
    if (this.isDrainUnderWay || !hasWork || !this.requests.isCurrent) return
    this.isDrainUnderWay = true
    this.timers.after(delayMs, async () => {
      const nextDelayMs = await this.drain().then(
        () => drainDelayMs,
        () => retryDelayMs,
      )
      this.isDrainUnderWay = false
      this.scheduleDrain(nextDelayMs)
    })
  }

  private async drain(): Promise<void> {
    const badge = this.isSummaryDue ? this.refreshBadge() : undefined
    // Its failure is thrown at the end: a number that can't be read must not silence the notices.
    await badge?.catch(() => {})
    for (const entry of this.backlog.waiting) {
      this.requests.check()
      // It may have been read, or followed by a newer one, while an earlier message was being looked up.
      if (!this.backlog.has(entry)) continue
      this.backlog.delivering = entry
      try {
        await this.deliver(entry)
      } catch (error) {
        if (!(error instanceof UnexpectedStatusError && goneStatuses.includes(error.status))) {
          this.backlog.postpone(entry)
          throw error
        }
        this.backlog.drop(entry)
        this.dependencies.output.clear(entry.conversation)
        await this.save()
      } finally {
        this.backlog.delivering = undefined
      }
    }
    await badge
  }

  private async refreshBadge(): Promise<void> {
    this.isSummaryDue = false
    try {
      const total = await this.reads.findUnreadTotal()
      this.requests.check()
      if (total !== undefined) this.dependencies.output.unread(total)
      // A page that came during the read may be newer than the total, and has asked for another one.
      if (total === 0 && !this.isSummaryDue) this.withdrawAll()
      this.summaryPause = new Cooldown(this.dependencies.clock, summaryIntervalMs)
    } catch (error) {
      this.isSummaryDue = true
      throw error
    }
  }

  /** The message is saved as seen before it is shown: a crash in between loses a notice, and never doubles one. */
  private async deliver(entry: PendingNotice): Promise<void> {
    const settings = await this.settings.snapshot()
    const isWanted = () =>
      this.requests.isCurrent &&
      settings.current() &&
      settings.value.messageNotificationsEnabled &&
      !entry.cancelled &&
      !isStale(entry, this.now())
    const deservesNotice = isWanted() && (await this.reads.deservesNotice(entry))
    if (!this.backlog.has(entry)) return
    this.backlog.markSeen(entry)
    try {
      await this.save()
    } catch (error) {
      this.backlog.unmarkSeen(entry)
      throw error
    }
    if (deservesNotice && isWanted()) this.show(entry, settings.value.notificationSoundEnabled)
  }

  private show({ conversation, messageId }: PendingNotice, isSoundOn: boolean): void {
    const { output, clock } = this.dependencies
    const key = conversationKey(conversation)
    const isInFront = isForegroundPresence(output.presence())
    if (isInFront && this.viewing && conversationKey(this.viewing) === key) return
    const silent = !isSoundOn || this.quietAfterSound.get(key)?.isRunning === true
    if (!silent) this.quietAfterSound.set(key, new Cooldown(clock, soundIntervalMs))
    const notice = { revision: this.requests.revision, conversation, messageId, title: titles[conversation.kind] }
    output.show(notice, isInFront ? 'in-app' : 'system', silent)
  }

  private now(): number {
    return this.dependencies.clock.now()
  }
}

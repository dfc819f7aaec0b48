import type { ConversationRef } from '../../../common/account/index.ts'
import type { CollaborationMessage, MessagePage } from '../../../common/collaboration/index.ts'
import { endAll, LatestRun, Store } from '../../base/index.ts'
import type { ConversationViewStore } from '../history/conversation-view-store.ts'
import { mergeMessages } from '../history/merge-messages.ts'
import type { MessageWindow } from '../history/message-window.ts'
import { CollaborationApi, type MessageQuery } from '../service/collaboration-api.ts'
import { isAccessLost } from '../service/failures.ts'
import { nextCursor } from '../service/requests.ts'
import { type Poller, startCollaborationPoller } from '../sync/poller.ts'

const pollEveryMs = 3000

export interface ConversationDependencies {
  conversation: ConversationRef
  views: ConversationViewStore
  /** The service pages by sequence. One that doesn't answers with the newest messages each time. */
  isPaged: boolean
  /** Whether new messages may come in unasked: they are on screen, and nobody is typing below them. */
  isIdle: () => boolean
  onPage: (page: MessagePage) => void
}

interface ConversationState {
  messages: CollaborationMessage[]
  /** No page has come yet, from the service or from the cache. */
  loading: boolean
  loadingOlder: boolean
  olderCursor: string | null
  failure?: unknown
  /** Counts the wishes to see the newest message. */
  jumps: number
}

/** The messages of one open conversation, direct or group: their polling, their older pages, and finding one of them. */
export class ConversationStore extends Store<ConversationState> {
  readonly conversation: ConversationRef
  /** The list sticks to the newest message. It changes with every scroll, so it is no part of the state. */
  following: boolean
  private readonly olderLoads = new LatestRun(this.signal)
  private poller: Poller | undefined
  private wantsLatest = false
  /** Of a service that doesn't page by sequence; absent until its first answer. */
  private plainCursor: string | null | undefined

  constructor(private readonly dependencies: ConversationDependencies) {
    super({ messages: [], loading: false, loadingOlder: false, olderCursor: null, jumps: 0 })
    const { conversation, views } = dependencies
    this.conversation = conversation
    this.following = views.getReading(conversation)?.following ?? true
    this.show({ loading: conversation.id !== '' && this.history?.covered === undefined })
  }

  get history(): MessageWindow | undefined {
    return this.dependencies.views.findWindow(this.conversation)
  }

  protected override onStart(): void {
    this.endWithView(this.dependencies.views.subscribe(() => this.followViews()))
  }

  /** Polls until the returned function is called. */
  watch(): () => void {
    const shouldPoll = () => this.wantsLatest || this.history?.covered === undefined || this.isAtLiveEnd()
    this.poller = startCollaborationPoller(signal => this.poll(signal), pollEveryMs, {
      scope: this.conversation,
      shouldPoll,
      // While no poll would run, the failure is that of an older page.
      onRetry: () => {
        if (this.state.failure && !shouldPoll()) void this.loadOlderMessages()
      },
    })
    // A kept view may have missed changes while it wasn't watched, also one that opens further up.
    this.refresh()
    return endAll(this.poller, () => this.stopLoadingOlder())
  }

  refresh(): void {
    this.poller?.refresh()
  }

  jumpToLatest(): void {
    this.stopLoadingOlder()
    this.following = true
    this.wantsLatest ||= this.history?.hasNewer ?? false
    this.set({ jumps: this.state.jumps + 1 })
    this.refresh()
  }

  /** The reader has come down to the last message that is loaded. */
  reachEnd(): void {
    // More than a page has come since their last look, and the rest belongs below them.
    if (this.history?.catchingUp && !this.wantsLatest) this.refresh()
    else this.following = true
  }

  async loadOlderMessages(): Promise<void> {
    const { olderCursor: cursor, loadingOlder } = this.state
    if (!cursor || loadingOlder) return
    const { history } = this
    this.set({ loadingOlder: true, failure: undefined })
    try {
      await this.olderLoads.run(
        signal => this.readPage({ cursor }, signal),
        // The newest page may have replaced the messages that this one joins on to.
        page => {
          if (this.history === history && this.state.olderCursor === cursor) this.takeOlder(page)
        },
      )
      this.show({ loadingOlder: false })
    } catch (failure) {
      this.set({ loadingOlder: false, failure })
    }
  }

  /** Brings a message into the list, where it can then be scrolled to. */
  async locateMessage(messageId: string, signal: AbortSignal): Promise<void> {
    const isWanted = (message: CollaborationMessage) => message.message_id === messageId
    if (!this.state.messages.some(isWanted)) {
      const context = await CollaborationApi.messageContext(this.conversation, messageId, { signal })
      if (this.ended) return
      if (!context.some(isWanted)) throw new Error('原消息已不可用，无法定位。')
      this.ownHistory().includeContext(context)
    }
    this.following = false
    this.show()
  }

  acceptSent(message: CollaborationMessage): void {
    if (this.ended) return
    this.following = true
    this.ownHistory().acceptSent(message)
    this.show()
  }

  /** For what a share has put here. Fails while the service doesn't list all of them. */
  async insertConfirmedForwards(messageIds: readonly string[], signal: AbortSignal): Promise<void> {
    const found = new Map<string, CollaborationMessage>()
    for (const id of messageIds) {
      // The first share to a friend makes the conversation, which the list may not know yet.
      if (!found.has(id) && this.conversation.id) {
        const context = await CollaborationApi.messageContext(this.conversation, id, { signal })
        for (const message of context)
          if (messageIds.includes(message.message_id)) found.set(message.message_id, message)
      }
      if (!found.has(id)) throw new Error('消息正在同步')
    }
    if (this.ended || this.history?.hasNewer) return
    this.ownHistory().includeContext([...found.values()])
    this.show()
  }

  /** Also after the user has left: the view that is kept must lose the text. */
  takeRecall(messageId: string, recalledAt: string): void {
    this.history?.recall(messageId, recalledAt)
    this.show()
    this.refresh()
  }

  /** Also knows of messages that aren't loaded, as a quoted one may be. */
  wasRecalled(messageId: string): boolean {
    return this.history?.tombstones.has(messageId) ?? false
  }

  /** For a failure that says that the conversation may no longer be read. */
  dropIfRefused(failure: unknown): void {
    if (!isAccessLost(failure)) return
    this.dependencies.views.remove(this.conversation)
    this.show()
  }

  private isAtLiveEnd(): boolean {
    return !this.history?.hasNewer && this.following && this.dependencies.isIdle()
  }

  private async poll(signal: AbortSignal): Promise<void> {
    const history = this.ownHistory()
    const isLatest = this.wantsLatest || history.covered === undefined
    // What is new would join on to messages that were dropped, and leave a gap. It comes with the jump to the end.
    if (history.hasNewer && !isLatest) return
    try {
      const page = await this.readPage(isLatest ? {} : { sinceSequence: history.covered }, signal)
      if (this.history !== history) return
      this.takeNewer(page, isLatest)
      this.dependencies.views.confirm(this.conversation)
      this.show({ loading: false, failure: undefined })
      this.dependencies.onPage(page)
    } catch (failure) {
      if (signal.aborted) return
      this.set({ loading: false, failure })
      this.dropIfRefused(failure)
      throw failure
    }
  }

  private takeNewer(page: MessagePage, isLatest: boolean): void {
    const history = this.ownHistory()
    if (isLatest) this.wantsLatest = false
    if (!this.dependencies.isPaged) {
      const isFirst = this.plainCursor === undefined
      if (isFirst) this.plainCursor = nextCursor(page) ?? null
      this.remember(isFirst && this.conversation.kind === 'group' ? [] : history.items, page)
      return
    }
    if (isLatest || !history.hasNewer) history.apply(page, isLatest ? 'latest' : 'after')
    // More than a page has come since the last look, and the next poll may be a minute away.
    if (history.catchingUp && this.following) {
      this.wantsLatest = true
      this.refresh()
    }
  }

  private takeOlder(page: MessagePage): void {
    if (this.dependencies.isPaged) this.ownHistory().apply(page, 'before')
    else {
      this.plainCursor = nextCursor(page) ?? null
      this.remember(this.ownHistory().items, page)
    }
  }

  private remember(known: CollaborationMessage[], page: MessagePage): void {
    this.dependencies.views.remember(this.conversation, mergeMessages(known, page.items))
  }

  private async readPage(query: MessageQuery, signal: AbortSignal): Promise<MessagePage> {
    const { kind, id } = this.conversation
    const { isPaged } = this.dependencies
    if (kind === 'group') {
      return CollaborationApi.researchGroupMessages(
        id,
        isPaged ? { ...query, sequencePage: true } : { cursor: query.cursor },
        signal,
      )
    }
    if (isPaged) return CollaborationApi.directMessages(id, query, signal)
    return { items: await CollaborationApi.latestDirectMessages(id, signal) }
  }

  /** The cached view has arrived, or the change feed has recalled or removed something. */
  private followViews(): void {
    const { views } = this.dependencies
    const isRestored = this.state.loading && views.isLocal(this.conversation)
    if (isRestored) this.following = views.getReading(this.conversation)?.following ?? true
    // Any loss of a right drops every view, and the poll that follows it mostly brings this one back.
    const isDropped = !this.history && this.state.messages.length > 0
    this.show({ loading: isDropped || (this.state.loading && !isRestored) })
  }

  private stopLoadingOlder(): void {
    this.olderLoads.abort()
    this.set({ loadingOlder: false })
  }

  private ownHistory(): MessageWindow {
    return this.dependencies.views.windowOf(this.conversation)
  }

  private show(more: Partial<ConversationState> = {}): void {
    const { history, state } = this
    const messages = history?.items ?? (state.messages.length === 0 ? state.messages : [])
    const olderCursor = history && (this.dependencies.isPaged ? history.olderCursor : this.plainCursor)
    this.set({ messages, olderCursor: olderCursor ?? null, ...more })
  }
}

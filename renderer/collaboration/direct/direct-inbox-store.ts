import type { BusinessChangesEvent } from '../../../common/account/index.ts'
import {
  type CollaborationBootstrap,
  type CollaborationFriend,
  changeInvalidatesKind,
  type DirectConversation,
  type ListPage,
} from '../../../common/collaboration/index.ts'
import { keepUnchanged, LatestRun, Store } from '../../base/index.ts'
import {
  friendKey,
  mergeUniqueBy,
  pinOf,
  sortThreadsByUpdate,
  threadKey,
  withoutRecalled,
  withPin,
} from '../inbox/list-rules.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { isAccessLost } from '../service/failures.ts'
import { PagingCheckpoint } from '../service/paging-checkpoint.ts'
import { nextCursor } from '../service/requests.ts'
import { type Poller, startCollaborationPoller } from '../sync/poller.ts'
import { isConversationWith } from './conversation-identity.ts'

const pollEveryMs = 5000
const searchAfterMs = 250

/** The bootstrap, with the friends and conversations that have been loaded since. */
export type InboxModel = CollaborationBootstrap & { conversations: DirectConversation[] }

interface DirectInboxState {
  model?: InboxModel
  /** The first answer hasn't come yet. */
  starting: boolean
  /** A search or a further page is on its way. */
  searching: boolean
  listFailure?: unknown
  searchFailure?: unknown
}

/** Friends and direct conversations: their first load, their refreshing, their search and their further pages. */
export class DirectInboxStore extends Store<DirectInboxState> {
  private readonly checkpoint = new PagingCheckpoint()
  /** A search, a reload or a further page. A newer one drops the one before. */
  private readonly loads = new LatestRun(this.signal)
  private poller: Poller | undefined
  private cancelSearch: (() => void) | undefined
  private query = ''
  /** The search that the lists answer. Their cursors are worth nothing in another one. */
  private shownQuery = ''
  /** From when a reload is asked for until one succeeds. */
  private isReloadDue = false
  /** Rises when the lists are changed from elsewhere, so that a poll on its way is dropped. */
  private generation = 0
  private areFriendsDue = false
  private hasMoreFriends = false

  constructor(private readonly onAccessLost: () => void) {
    super({ starting: true, searching: false })
  }

  /** Polls until the returned function is called. */
  watch(): () => void {
    this.areFriendsDue = true
    this.poller = startCollaborationPoller(signal => this.pollDirectInbox(signal), pollEveryMs, {
      scope: { kind: 'direct' },
      onChanges: event => this.hear(event),
      onRetry: () => this.retry(),
    })
    return this.poller
  }

  refresh(): void {
    this.poller?.refresh()
  }

  search(text: string): void {
    const query = text.trim()
    if (query === this.query) return
    this.query = query
    this.generation++
    this.loads.abort()
    this.cancelSearch?.()
    this.set({ searching: true, searchFailure: undefined })
    this.cancelSearch = this.timers.after(query ? searchAfterMs : 0, () => void this.reloadInbox())
  }

  reloadInbox(): Promise<void> {
    const { query } = this
    this.isReloadDue = true
    return this.load(async signal => {
      const [bootstrap, found] = await Promise.all([
        CollaborationApi.bootstrap({ signal }),
        query ? readPages({ query }, { query }, signal) : undefined,
      ])
      return () => {
        this.takeBootstrap({ ...bootstrap, ...found })
        this.shownQuery = query
        this.isReloadDue = false
      }
    })
  }

  async loadMoreConversations(): Promise<void> {
    const { model, searching } = this.state
    const friends = this.queryAfter(model?.friend_page)
    const conversations = this.queryAfter(model?.conversation_page)
    if (searching || this.query !== this.shownQuery || (!friends && !conversations)) return
    this.set({ searchFailure: undefined })
    await this.load(async signal => {
      const more = await readPages(friends, conversations, signal)
      return () => {
        this.hasMoreFriends ||= friends !== undefined
        this.change(known => ({
          ...more,
          friends: mergeUniqueBy(known.friends, more.friends ?? [], friendKey),
          conversations: mergeUniqueBy(known.conversations, more.conversations ?? [], threadKey),
        }))
      }
    })
  }

  /** For a conversation that was just opened, which the lists may not hold yet. */
  addContact(friend: CollaborationFriend, conversation: DirectConversation, bootstrap?: CollaborationBootstrap): void {
    this.generation++
    if (!this.state.model && bootstrap) this.takeBootstrap(bootstrap)
    this.change(({ friends, conversations }) => ({
      friends: mergeUniqueBy([friend], friends, friendKey),
      conversations: mergeUniqueBy([conversation], conversations, threadKey),
    }))
  }

  /** Looks for the conversation with a friend, which may lie on a page that isn't loaded. */
  async findConversation(friend: CollaborationFriend): Promise<void> {
    if (!nextCursor(this.state.model?.conversation_page)) return
    const { items } = await CollaborationApi.directConversations({ query: friend.display_name }, this.signal)
    const found = items.find(entry => isConversationWith(entry, friend))
    if (found) this.addContact(friend, found)
  }

  removeFriend(friendshipId: string): void {
    this.generation++
    const isOther = (entry: { friendship_id: string }) => entry.friendship_id !== friendshipId
    this.change(({ friends, conversations }) => ({
      friends: friends.filter(isOther),
      conversations: conversations.filter(isOther),
    }))
    this.refresh()
  }

  changeFriend(friendshipId: string, patch: Partial<CollaborationFriend>): void {
    this.change(({ friends }) => ({
      friends: friends.map(friend => (friend.friendship_id === friendshipId ? { ...friend, ...patch } : friend)),
    }))
  }

  changeConversation(threadId: string, change: (conversation: DirectConversation) => DirectConversation): void {
    this.changeConversations(entry => (entry.thread_id === threadId ? change(entry) : entry))
  }

  changeConversations(change: (conversation: DirectConversation) => DirectConversation): void {
    this.change(({ conversations }) => ({ conversations: conversations.map(change) }))
  }

  private async load(work: (signal: AbortSignal) => Promise<() => void>): Promise<void> {
    this.set({ searching: true })
    try {
      await this.loads.run(work, apply => {
        apply()
        this.set({ searching: false, starting: false, searchFailure: undefined })
      })
    } catch (searchFailure) {
      this.set({ searching: false, searchFailure })
    }
  }

  /** The poller repeats a search that has failed, but neither a reload nor a further page. */
  private retry(): void {
    const { model, searchFailure } = this.state
    if (!searchFailure || this.query !== this.shownQuery) return
    const hasMore = nextCursor(model?.friend_page) || nextCursor(model?.conversation_page)
    if (hasMore && !this.isReloadDue) void this.loadMoreConversations()
    else void this.reloadInbox()
  }

  /** Nothing when that page was the last. */
  private queryAfter(page: Parameters<typeof nextCursor>[0]): Query {
    const cursor = nextCursor(page)
    return cursor ? { cursor, query: this.query } : undefined
  }

  private hear(event: BusinessChangesEvent): void {
    for (const { entity_type, entity_id, change_kind, message_id } of event.page?.items ?? []) {
      if (entity_type !== 'direct') continue
      if (change_kind === 'recalled' && message_id)
        this.changeConversation(entity_id, entry => withoutRecalled(entry, message_id))
      // A refresh brings only what has changed, and never says what has gone.
      if (change_kind === 'removed')
        this.change(({ conversations }) => ({
          conversations: conversations.filter(entry => entry.thread_id !== entity_id),
        }))
    }
    if (!changeInvalidatesKind(event, 'direct')) return
    this.areFriendsDue = true
    this.checkpoint.reset()
  }

  private async pollDirectInbox(signal: AbortSignal): Promise<void> {
    const { generation } = this
    const isCurrent = () => !signal.aborted && generation === this.generation
    if (this.query !== this.shownQuery) return this.repeatSearch()
    if (this.query) return this.set({ starting: false })
    try {
      const apply = await (this.state.model ? this.readChanges(signal) : this.readBootstrap(signal))
      if (isCurrent()) apply()
      else this.checkpoint.reset()
      this.set({ starting: false, listFailure: undefined })
    } catch (listFailure) {
      if (!isCurrent()) return
      this.set({ starting: false, listFailure })
      this.dropIfRefused(listFailure)
      throw listFailure
    }
  }

  /** After a search has failed. Fails like it, so that the poller backs off. */
  private async repeatSearch(): Promise<void> {
    this.set({ starting: false })
    if (this.state.searching) return
    await this.reloadInbox()
    const { searchFailure } = this.state
    if (!searchFailure) return
    this.dropIfRefused(searchFailure)
    throw searchFailure
  }

  private dropIfRefused(failure: unknown): void {
    if (!isAccessLost(failure)) return
    this.set({ model: undefined })
    this.onAccessLost()
  }

  private async readBootstrap(signal: AbortSignal): Promise<() => void> {
    const bootstrap = await CollaborationApi.bootstrap({ signal })
    return () => this.takeBootstrap(bootstrap)
  }

  private async readChanges(signal: AbortSignal): Promise<() => void> {
    // The friends first: once the checkpoint has moved, nothing may fail any more.
    const friends = this.areFriendsDue ? await CollaborationApi.friends({}, signal) : undefined
    let isWhole = false
    const page = await this.checkpoint.refresh(query => {
      isWhole = !query.updatedAfter && !query.cursor
      return CollaborationApi.directConversations(query, signal)
    }, signal)
    return () => {
      if (!page) return
      if (friends) this.takeFriends(friends)
      // What comes in meanwhile is seen only after the last page.
      if (nextCursor(page)) this.refresh()
      const { items, has_more, unread_available, unread_total } = page
      this.change(({ conversations: known }) => {
        const fresh = items.map(entry => withPin(entry, pinOf(known.find(old => old.thread_id === entry.thread_id))))
        return {
          unread_available,
          unread_total,
          conversations: isWhole && !has_more ? fresh : mergeUniqueBy(fresh, known, threadKey),
        }
      })
    }
  }

  private takeFriends({ items, ...friend_page }: ListPage<CollaborationFriend>): void {
    this.areFriendsDue = false
    this.change(({ friends }) =>
      this.hasMoreFriends ? { friends: mergeUniqueBy(items, friends, friendKey) } : { friends: items, friend_page },
    )
  }

  private takeBootstrap(bootstrap: CollaborationBootstrap): void {
    this.areFriendsDue = false
    this.hasMoreFriends = false
    this.checkpoint.reset(bootstrap.conversation_page?.watermark ?? '')
    this.show({ ...bootstrap, conversations: bootstrap.conversations ?? [] })
  }

  private change(patch: (model: InboxModel) => Partial<InboxModel>): void {
    const { model } = this.state
    if (model) this.show({ ...model, ...patch(model) })
  }

  private show(model: InboxModel): void {
    this.set({
      model: keepUnchanged(this.state.model, { ...model, conversations: sortThreadsByUpdate(model.conversations) }),
    })
  }
}

type Query = Parameters<typeof CollaborationApi.friends>[0]

/** Reads the lists that have a query, as the fields of the model that they fill. */
async function readPages(
  friendQuery: Query,
  conversationQuery: Query,
  signal: AbortSignal,
): Promise<Partial<InboxModel>> {
  const [friends, conversations] = await Promise.all([
    friendQuery && CollaborationApi.friends(friendQuery, signal),
    conversationQuery && CollaborationApi.directConversations(conversationQuery, signal),
  ])
  const pageOf = ({ has_more, next_cursor, watermark }: ListPage<unknown>) => ({ has_more, next_cursor, watermark })
  const fields: Partial<InboxModel> = {}
  if (friends) {
    fields.friends = friends.items
    fields.friend_page = pageOf(friends)
  }
  if (conversations) {
    fields.conversations = conversations.items
    fields.conversation_page = pageOf(conversations)
    fields.unread_available = conversations.unread_available
    fields.unread_total = conversations.unread_total
  }
  return fields
}

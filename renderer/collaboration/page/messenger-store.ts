/*
 * Keeps which workspace, friend, thread and group are open, and passes changes between the page's
 * stores. A user's choice goes through choose, which saves the draft it would replace, gives up if
 * a later choice has overtaken it, and then hands over to select, which sets the state and stores
 * it. In the other direction, each change of the direct inbox runs followModel, which brings the
 * selected friend up to date and picks up a plan's jump. The stored selection is read once at the
 * start, and nothing is written before that read has been answered.
 */
import { createRef } from 'react'
import type { ConversationRef, DesktopNotice } from '../../../common/account/index.ts'
import type { CollaborationFriend, ResearchGroupDetail } from '../../../common/collaboration/index.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { askDesktop, keepUnchanged, Store } from '../../base/index.ts'
import type { Translate } from '../../i18n/index.ts'
import type { CollaborationComposerHandle } from '../composer/composer-contract.ts'
import { ActionFeedback } from '../conversation/action-feedback.ts'
import { RecallTextMemory } from '../conversation/recall-text-memory.ts'
import { DirectInboxStore } from '../direct/direct-inbox-store.ts'
import { FeedbackStore, type OpenedFeedback } from '../direct/feedback-store.ts'
import { GroupListStore } from '../groups/group-list-store.ts'
import { currentConversationViewStore } from '../history/current-views.ts'
import type { InboxEntry, NotificationActivity } from '../inbox/inbox-entries.ts'
import { ConversationListPreferences } from '../inbox/list-preferences.ts'
import { friendRows, withPin } from '../inbox/list-rules.ts'
import { type ConversationPin, readConversationPin, setConversationPin } from '../service/pins.ts'
import type { ConversationPreferences } from '../service/preferences.ts'
import { ToolMemory } from '../tools/tool-memory.ts'
import { fromStored, type Selection, selectionKey, takePlanJump, toStored } from './inbox-selection.ts'

type Kind = ConversationRef['kind']

interface MessengerDependencies {
  revision: number
  translate: Translate<'collaboration'>
  /** Takes a request that has been dealt with out of the route. */
  clearRouteRequest: () => void
}

interface MessengerState extends Selection {
  /** The stored selection has been read. */
  restored: boolean
  search: string
  activity: NotificationActivity
  /** A message that a clicked notice has asked for, until its pane has taken it. */
  wanted?: { conversationId: string; messageId: string }
}

/** What is selected in the messenger. It holds the page's stores, and joins them. */
export class MessengerStore extends Store<MessengerState> {
  /**
   * A notice that carries another revision is ignored, and the stored selection is read and
   * written under this one.
   */
  readonly revision: number
  readonly feedback = new ActionFeedback()
  readonly recalledTexts = new RecallTextMemory()
  readonly toolMemory = new ToolMemory()
  readonly direct = new DirectInboxStore(() => this.loseAccess('direct'))
  readonly groups = new GroupListStore(() => this.loseAccess('group'))
  readonly groupDetails = new Map<string, ResearchGroupDetail>()
  readonly composers = {
    direct: createRef<CollaborationComposerHandle>(),
    group: createRef<CollaborationComposerHandle>(),
  }
  /** The user has clicked the conversation that is open already. */
  readonly clicks = new Emitter<{ reopened: [kind: Kind] }>()
  readonly preferences: Record<Kind, ConversationListPreferences>
  readonly support: FeedbackStore
  /** Counts the user's choices. A stored selection, or an earlier choice that still waits for a draft, gives way. */
  private choices = 0
  /**
   * The principal's id from the last model, empty until one has come. It picks the view store that
   * forget and loseAccess clear.
   */
  private owner = ''
  /**
   * The JSON text last handed over for writing. An equal selection isn't written again.
   */
  private savedSelection = ''

  constructor(dependencies: MessengerDependencies) {
    const activity = { time: '', preview: '', pending: false }
    super({ workspace: 'direct', threadId: '', groupId: '', restored: false, search: '', activity })
    const { revision, translate } = dependencies
    const onError = (message: string) => this.feedback.showError(translate('direct.preferencesFailed', { message }))
    const preferencesOf = (kind: Kind) => new ConversationListPreferences({ kind, revision, onError })
    this.revision = revision
    this.preferences = { direct: preferencesOf('direct'), group: preferencesOf('group') }
    this.support = new FeedbackStore({
      revision,
      saveDraft: () => this.saveDraft('direct'),
      onOpened: opened => this.showSupport(opened),
      onSettled: dependencies.clearRouteRequest,
    })
  }

  /**
   * The stores start before the subscription is made, so a change during their start doesn't reach
   * followModel. Nothing is lost by this, because restoreSelection calls followModel itself once
   * it is done.
   */
  protected override onStart(): void {
    const { feedback, recalledTexts, direct, groups, support, preferences } = this
    this.endWithView(
      ...[feedback, recalledTexts, direct, groups, support, preferences.direct, preferences.group].map(store =>
        store.start(),
      ),
      direct.subscribe(() => this.followModel()),
    )
    void this.restoreSelection()
  }

  setSearch(search: string): void {
    this.set({ search })
    this.direct.search(search)
    this.groups.search(search)
  }

  readonly setActivity = (activity: NotificationActivity): void =>
    this.set({ activity: keepUnchanged(this.state.activity, activity) })

  /**
   * If no known friend has the id, just the workspace changes, and the friend and thread selected
   * earlier stay. A pending feedback request is cancelled first, so that it can't take the
   * selection back afterwards.
   */
  async selectInboxEntry(kind: InboxEntry['kind'], id: string): Promise<void> {
    this.support.cancelFeedback()
    if (kind === 'notifications') await this.choose({ workspace: 'notifications' })
    else if (kind === 'group') await this.selectGroup(id)
    else {
      const friend = this.knownFriends().find(({ friendship_id }) => friendship_id === id)
      await (friend ? this.selectFriend(friend) : this.choose({ workspace: 'direct' }))
    }
  }

  async selectGroup(groupId: string): Promise<void> {
    // Has to be read before choose, which sets this very workspace and group and would make the
    // test true for each click.
    const isOpen = this.state.workspace === 'groups' && groupId === this.state.groupId
    if (!(await this.choose({ workspace: 'groups', groupId }))) return
    void this.preferences.group.markUnread(groupId, false)
    if (isOpen) this.clicks.emit('reopened', 'group')
  }

  /**
   * A direct notice needs its friend, since a thread id alone doesn't say whom the pane shows. The
   * wanted message is set after the choice has been made, so a draft that can't be saved leaves no
   * jump behind. A notice without a messageId clears an earlier wish.
   */
  async openNotice({ revision, conversation: { kind, id }, friend, messageId }: DesktopNotice): Promise<void> {
    if (revision !== this.revision || (kind === 'direct' && !friend)) return
    const change: Partial<Selection> =
      kind === 'group' ? { workspace: 'groups', groupId: id } : { workspace: 'direct', friend, threadId: id }
    if (!(await this.choose(change, '草稿尚未保存，请稍后重新打开消息。'))) return
    this.setSearch('')
    this.set({ wanted: messageId ? { conversationId: id, messageId } : undefined })
  }

  openSupport(operationId: string): Promise<void> {
    // This path doesn't go through choose, so it counts itself. A choice that still waits for a
    // draft then gives up, and a stored selection that arrives later is not applied.
    this.choices++
    this.feedback.showError('')
    this.select({ workspace: 'direct' })
    return this.support.openFeedbackConversation(operationId)
  }

  /**
   * Hands the message out once: the wish is cleared with the first matching call, so a pane that
   * renders again doesn't jump again. A call for another conversation leaves it in place.
   */
  takeWantedMessage(conversationId: string): string | undefined {
    const { wanted } = this.state
    if (wanted?.conversationId !== conversationId) return undefined
    this.set({ wanted: undefined })
    return wanted.messageId
  }

  /** After the user has removed the friend, or left the group. */
  forget({ kind, id }: ConversationRef): void {
    // Taken out before select clears them, because the friend is still needed below to remove
    // their row.
    const { friend, threadId, groupId } = this.state
    currentConversationViewStore(this.owner).remove({ kind, id })
    // The response may come when another conversation is open. The change feed then tidies the lists.
    if (id !== (kind === 'group' ? groupId : threadId)) return
    // The selection is emptied before the row is removed, so followModel no longer finds a
    // selected friend when the list changes.
    this.select(kind === 'group' ? { groupId: '' } : { friend: undefined, threadId: '' })
    this.groupDetails.delete(id)
    if (kind === 'group') this.groups.removeGroup(id)
    else if (friend) this.direct.removeFriend(friend.friendship_id)
  }

  /**
   * The new state is the opposite of what readConversationPin answers, not of what the list shows.
   * The revision sent along is the listed one, or the one just read if the conversation isn't in
   * the loaded list. The list changes after the service has answered, so a failure leaves it as it
   * was.
   */
  toggleConversationPin(kind: Kind, id: string): Promise<void> {
    return this.feedback.attempt('置顶同步失败，请刷新后重试', async () => {
      const { pinned, revision } = await readConversationPin({ kind, id })
      const listed =
        kind === 'group'
          ? this.groups.state.groups.find(group => group.group_id === id)
          : this.direct.state.model?.conversations.find(conversation => conversation.thread_id === id)
      this.takePins(kind, [await setConversationPin({ kind, id }, listed?.pin_revision ?? revision, !pinned)])
    })
  }

  /** All in one step: each change sorts the list and draws it anew. */
  takePins(kind: Kind, pins: ConversationPin[]): void {
    // If two pins name the same conversation, the later one counts.
    const byId = new Map(pins.map(pin => [pin.conversation_id, pin]))
    if (kind === 'group') this.groups.changeGroups(group => withPin(group, byId.get(group.group_id)))
    else this.direct.changeConversations(entry => withPin(entry, byId.get(entry.thread_id)))
  }

  /**
   * The remark is held in up to three places: the listed conversation, the friend in the list, and
   * the selected friend. The first is changed here for either kind, the other two if the
   * conversation is the selected thread.
   */
  takePreferences(kind: Kind, record: ConversationPreferences): void {
    const { conversation_id: id, remark, remark_revision, muted } = record
    this.takePins(kind, [record])
    if (kind === 'group') this.groups.changeGroup(id, group => ({ ...group, remark, muted }))
    else this.direct.changeConversation(id, conversation => ({ ...conversation, remark, muted }))
    const { friend, threadId } = this.state
    // A group's record stops here too, as its id isn't that of the selected thread.
    if (!friend || threadId !== id) return
    this.select({ friend: keepUnchanged(friend, { ...friend, remark, remark_revision }) })
    this.direct.changeFriend(friend.friendship_id, { remark, remark_revision })
  }

  /**
   * Clicking the selected friend again keeps the known thread, even if the loaded list doesn't
   * hold it. For another friend the thread is looked up in the list. If that gives an empty id,
   * findConversation asks for it after the friend is already shown, and the thread reaches the
   * selection through followModel.
   */
  private async selectFriend(friend: CollaborationFriend): Promise<void> {
    const { friendship_id: id } = friend
    const isSame = id === this.state.friend?.friendship_id
    const isOpen = isSame && this.state.workspace === 'direct'
    const threadId = isSame ? this.state.threadId : this.threadOf(id)
    if (!(await this.choose({ workspace: 'direct', friend, threadId }))) return
    // Direct conversations are marked by the friendship's id here, not by the thread's.
    void this.preferences.direct.markUnread(id, false)
    if (isOpen) this.clicks.emit('reopened', 'direct')
    // If that fails, the first message opens the conversation.
    if (!threadId) await this.direct.findConversation(friend).catch(() => {})
  }

  /** A composer that the choice would replace stores its draft first. Returns whether the choice was made. */
  private async choose(change: Partial<Selection>, textIfUnsaved?: string): Promise<boolean> {
    // The number tells whether this is still the latest choice after the wait. If A takes 1 and
    // waits for its draft while the user picks B, which takes 2, A finds 1 !== 2 and returns
    // false, and B stands.
    const choice = ++this.choices
    const { friend, groupId } = this.state
    try {
      // A change of workspace alone, or the same friend again, replaces no composer and so saves
      // nothing.
      if (change.friend && change.friend.friendship_id !== friend?.friendship_id) await this.saveDraft('direct')
      if (change.groupId && change.groupId !== groupId) await this.saveDraft('group')
    } catch {
      // The composer has said why.
      if (textIfUnsaved) this.feedback.showError(textIfUnsaved)
      // The selection stays, so the unsaved text remains in its composer.
      return false
    }
    if (choice !== this.choices) return false
    this.feedback.showError('')
    this.select(change)
    return true
  }

  private async saveDraft(kind: Kind): Promise<void> {
    // Without a mounted composer there is nothing to save, and the promise resolves.
    await this.composers[kind].current?.saveDraft()
  }

  /**
   * Sets and stores without counting as a choice or saving a draft, so callers that replace a
   * conversation have to see to both. The failure to load more groups is dropped when another
   * group is opened, but not when the group is cleared.
   */
  private select(change: Partial<Selection>): void {
    if (change.groupId && change.groupId !== this.state.groupId) this.groups.forgetMoreFailure()
    this.set(change)
    void this.saveSelection()
  }

  private showSupport({ bootstrap, contact }: OpenedFeedback): void {
    this.setSearch('')
    // Without a contact, both friend and thread are cleared, and toStored then gives null, which
    // forgets the stored selection.
    this.select({ workspace: 'direct', friend: contact?.friend, threadId: contact?.conversation.thread_id ?? '' })
    if (contact) this.direct.addContact(contact.friend, contact.conversation, bootstrap)
  }

  /** The selected friend stays as last seen while a search hides them. */
  private followModel(): void {
    // Without a model the selection is left alone, so a reload or a loss of the model doesn't
    // close what is open.
    const { model } = this.direct.state
    if (!model) return
    this.owner = model.principal.id
    const { friend, threadId, workspace } = this.state
    const friends = this.knownFriends()
    // The friend's record is replaced by the listed one. The listed thread wins, but if the list
    // holds none, the open one stays: with 't' open and an empty lookup, '' || 't' gives 't'.
    const listed = friend && friends.find(({ friendship_id }) => friendship_id === friend.friendship_id)
    if (listed)
      this.select({ friend: keepUnchanged(friend, listed), threadId: this.threadOf(listed.friendship_id) || threadId })
    if (workspace === 'groups' && !model.groups_enabled) this.select({ workspace: 'direct' })
    // Run with each model, so a jump to a contact who isn't a friend yet is tried again when the
    // friends change.
    this.followPlanJump(friends)
  }

  followPlanJump(friends = this.knownFriends()): void {
    // takePlanJump forgets a jump that it returns, so it isn't called before there is a model to
    // open it with.
    const jump = this.direct.state.model && takePlanJump(friends)
    if (!jump) return
    if ('friend' in jump) void this.selectFriend(jump.friend)
    else void this.selectGroup(jump.groupId)
  }

  private knownFriends(): CollaborationFriend[] {
    const { friends = [], conversations = [] } = this.direct.state.model ?? {}
    return friendRows(friends, conversations, '')
  }

  /**
   * Looks in the loaded conversations alone. An empty string means that none is listed there, not
   * that none exists.
   */
  private threadOf(friendshipId: string): string {
    return (
      this.direct.state.model?.conversations.find(({ friendship_id }) => friendship_id === friendshipId)?.thread_id ??
      ''
    )
  }

  /**
   * Empties the open conversation's id and removes this owner's kept views of the kind. It uses
   * set, not select, so the stored selection isn't written here.
   */
  private loseAccess(kind: Kind): void {
    currentConversationViewStore(this.owner).removeAll(kind)
    this.set(kind === 'group' ? { groupId: '' } : { threadId: '' })
  }

  private async restoreSelection(): Promise<void> {
    const { revision } = this
    const answer = await askDesktop(() => window.desktop.businessDraft({ kind: 'read', key: selectionKey, revision }))
    // The count is compared after the answer has come, so a click made during the wait wins over
    // the stored selection. restored becomes true even if the read failed, since saveSelection
    // writes nothing until then. followModel comes after it, because the model may have arrived
    // first and its changes should be stored.
    this.set({ ...(answer.ok && this.choices === 0 && fromStored(answer.value)), restored: true })
    this.followModel()
  }

  private async saveSelection(): Promise<void> {
    const value = toStored(this.state)
    const text = JSON.stringify(value)
    // undefined means that the stored selection stays, as for a friend without a thread, while
    // null is written and forgets it. Before the restore, a write would replace the stored
    // selection with the initial one.
    if (value === undefined || !this.state.restored || this.ended || text === this.savedSelection) return
    // Noted before the wait, so that further calls with the same selection don't write it a second
    // time meanwhile.
    this.savedSelection = text
    const { revision } = this
    const answer = await askDesktop(() =>
      window.desktop.businessDraft({ kind: 'write', key: selectionKey, revision, value }),
    )
    // After a failure the text is cleared, and the next select tries again. If a newer selection
    // has been noted in the meantime, it stays, because this failure says nothing about that
    // write.
    if (!answer.ok && this.savedSelection === text) this.savedSelection = ''
  }
}

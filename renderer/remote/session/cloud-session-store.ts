/*
 * Keeps the state behind one cloud session's view and turns what the user does there into
 * operations. Drafts, tabs, operations and the open session each have a store of their own. Each
 * change in them leads to update, which works out the conditions anew, and the actions look at
 * these before they send. Answers flow back through the callbacks given to the open session and
 * the engine. They can move the view to another session id, and the draft, the pin and the tab
 * then have to follow.
 */
import { resolveMessageFileLink } from '../../../common/links/index.ts'
import { maxRemoteEditBytes } from '../../../common/remote/index.ts'
import type { ComposerOperation } from '../../../common/workbench/index.ts'
import { Emitter, type Unsubscribe } from '../../../lib/pure/emitter.ts'
import { utf8Size } from '../../../lib/pure/text/utf8-size.ts'
import { askDesktop, type CloudReadTicket, keepUnchanged, Store, sessionShortcutsOf } from '../../base/index.ts'
import { type CloudReceipt, type CloudSessionTarget, type CloudWorkspace, cloudTargetKey } from '../client/index.ts'
import { AttachmentUploads } from '../drafts/attachment-uploads.ts'
import type { CloudDraftsStore } from '../drafts/cloud-drafts-store.ts'
import { type CloudDraft, type ComposerSettings, messageIn } from '../drafts/draft-rules.ts'
import type { CloudPendingOperation } from '../operations/pending-operation.ts'
import { awaitSave } from '../sending/await-save.ts'
import { ComputerStart } from '../sending/computer-start.ts'
import { OperationEngine } from '../sending/operation-engine.ts'
import {
  endsEditOf,
  messageOperation,
  type OperationFields,
  pendingOperationTarget,
  queueFieldsOf,
  sessionOperation,
} from '../sending/operation-forms.ts'
import { settleInView } from '../sending/settle-stored-operation.ts'
import { type Conditions, conditionsOf } from './conditions.ts'
import { OpenSession, type QueuedEdit } from './open-session.ts'
import type { CloudSessionSnapshot } from './session-refresh.ts'
import type { CloudTabState, CloudTabStates } from './tab-states.ts'

interface CloudSessionState {
  open: OpenSession
  workspace?: CloudWorkspace
  availableWidth: number
  folded: boolean
  hidden: boolean
  /** Raised whenever the conversation names a file to open, be it the same again. */
  fileRequests: number
  /** It stands in the composer, in the draft's place. */
  editing?: QueuedEdit
  /**
   * Worked out by update from everything else, so no other method sets it.
   */
  conditions: Conditions
}

export interface CloudSessionDependencies {
  revision: number
  target: CloudSessionTarget
  drafts: CloudDraftsStore
  tabs: CloudTabStates
  readTicket: (target: Required<CloudSessionTarget>) => CloudReadTicket | undefined
  /** The view has turned to another session by itself. */
  onTargetChange: (target: CloudSessionTarget) => void
  onCatalog: (workspace: CloudWorkspace) => void
}

/** Owns the stores of the cloud session's view, joins them into its conditions, and turns actions into operations. */
export class CloudSessionStore extends Store<CloudSessionState> {
  /** Told just before the change, to whoever keeps the reading position. */
  readonly notices = new Emitter<{ older: []; layoutChange: [] }>()
  readonly revision: number
  readonly drafts: CloudDraftsStore
  readonly tabs: CloudTabStates
  readonly uploads: AttachmentUploads
  readonly operations: OperationEngine
  readonly computerStart: ComputerStart
  /**
   * Set once the view has started, which show takes as the sign that a new session has to be
   * started as well.
   */
  private endOpen?: Unsubscribe
  /** A message that was sent before this session was there goes as soon as it can. */
  private dueWith?: ComposerSettings

  constructor(private readonly dependencies: CloudSessionDependencies) {
    // The cast covers for open and conditions, which are missing until the update at the end of
    // the constructor.
    super({ availableWidth: 1000, folded: false, hidden: false, fileRequests: 0 } as CloudSessionState)
    const { revision, target, drafts, tabs } = dependencies
    this.revision = revision
    this.drafts = drafts
    this.tabs = tabs
    this.uploads = new AttachmentUploads(revision, drafts)
    this.operations = new OperationEngine({ revision, drafts, onApplied: (...applied) => this.onApplied(...applied) })
    this.computerStart = new ComputerStart(revision, this.operations)
    // This has to come last, because update reads the drafts, tabs and operations assigned above.
    this.update({ open: this.sessionOf(target) })
  }

  protected override onStart(): void {
    const { drafts, tabs, operations, computerStart } = this
    this.endOpen = this.state.open.start()
    // The open session is ended through a function that looks up endOpen at that time, as show may
    // have replaced it by then.
    this.endWithView(
      ...[drafts, tabs, operations].map(part => part.subscribe(() => this.update())),
      operations.start(),
      settleInView(this.revision, operations),
      computerStart.start(),
      () => this.endOpen?.(),
      () => this.uploads.pauseAll(),
      () => drafts.save(),
    )
  }

  show(target: CloudSessionTarget): void {
    const before = this.state.open
    // A target with the same key keeps the open session, with all that it has read.
    if (cloudTargetKey(target) === before.key) return
    // Another session on the same computer still needs the computer, so its start goes on.
    if (target.computerId !== before.target.computerId) this.computerStart.cancel()
    const open = this.sessionOf(target)
    this.update({ open })
    // Picks up the settings of a send that was asked for before the session existed. A later
    // update sends the message once the conditions allow it.
    this.dueWith = this.drafts.endTypingAhead(open.key)
    // Before the start, onStart will start whichever session is open. After the end, nothing may
    // be started any more.
    if (!this.endOpen || this.ended) return
    this.endOpen()
    this.endOpen = open.start()
  }

  turnTo(target: CloudSessionTarget): void {
    this.dependencies.onTargetChange(target)
    // If the callback has already led to show with this target, the second call finds the same key
    // and does nothing.
    this.show(target)
  }

  setLayout(layout: Partial<Pick<CloudSessionState, 'availableWidth' | 'folded' | 'hidden'>>): void {
    this.update(layout)
  }

  changeTab(patch: Partial<CloudTabState>): void {
    const { key } = this.state.open
    // A patch that names the current tab, or no tab at all, gives no notice.
    if (patch.tab && patch.tab !== this.tabs.of(key).tab) this.notices.emit('layoutChange')
    this.tabs.update(key, patch)
  }

  type(text: string): void {
    const { open, editing } = this.state
    if (editing) {
      // The text goes to the queued message, and the draft waits untouched beneath it.
      open.editQueued(text)
      return
    }
    // Typing on takes back a send that is still due. Otherwise the message could leave
    // half-written as soon as the session is ready.
    this.dueWith = undefined
    this.drafts.sendOnceOpen(undefined)
    this.changeDraft(draft => ({ ...draft, text }))
  }

  choose(settings: ComposerSettings): void {
    this.changeDraft(draft => ({ ...draft, settings }))
  }

  addAttachments(files: File[]): void {
    const { open, conditions } = this.state
    if (!conditions.mayUpload || files.length === 0) return
    const isAdded = this.uploads.add(open.target, files, conditions.autostart ? 'task' : 'session')
    // An accepted choice also clears the error of an earlier one.
    this.operations.showError(isAdded ? '' : '每条消息最多 8 个附件，单个最多 20 MiB，总计最多 40 MiB。')
  }

  /** Returns whether a new message is on its way. */
  send(settings: ComposerSettings): boolean {
    const { open, conditions, editing } = this.state
    if (editing && conditions.primary.enabled) {
      // Handing in a queued text is an update of the queue, so send returns false for it, as no
      // new message is on its way.
      this.updateQueue({ queue_action: 'edit', queue_item_id: editing.id, text: editing.text })
    }
    // There is no session to send to yet, so the settings are kept with the drafts until show
    // picks them up.
    if (!editing && conditions.typesAhead) this.drafts.sendOnceOpen(settings)
    if (editing || !conditions.canSend || !conditions.computer) return false
    // The settings passed in win over those stored with the draft.
    const message = { ...messageIn(this.drafts.of(open.key)), ...settings }
    void this.operations.carryOut(messageOperation(this.place, conditions.computer, message))
    return true
  }

  operate(fields: OperationFields): Promise<boolean> {
    return this.operations.carryOut(sessionOperation(this.place, fields))
  }

  stop(): Promise<void> {
    return this.operations.stopTurn(sessionOperation(this.place, { kind: 'session.stop' }))
  }

  queueAction(action: ComposerOperation): void {
    const fields = queueFieldsOf(action, this.snapshot.composer?.editingId)
    // An action that a cloud queue can't do is passed over in silence.
    if (fields) this.updateQueue(fields)
  }

  /** Rejects with the words to show. */
  async saveFile({ path, buffer, version }: { path: string; buffer: string; version: string }): Promise<void> {
    // The limit is on UTF-8 bytes, not characters: 1,000 common Chinese characters take 3,000
    // bytes.
    if (utf8Size(buffer) > maxRemoteEditBytes) throw new Error('文件超过 40 KB，无法在这里保存，编辑内容已保留。')
    const operation = sessionOperation(this.place, { kind: 'files.save', path, file_text: buffer, version })
    // False means that the engine didn't take the operation on. Waiting for its result would then
    // be pointless.
    if (!(await this.operations.carryOut(operation))) throw new Error('请先处理当前操作。')
    // The save is followed by its operation id, and the wait ends with the view at the latest.
    await awaitSave(this.revision, operation.body.operation_id, this.signal)
  }

  referTo(path: string): void {
    // JSON.stringify puts the path in quotes and escapes line breaks and quotes in it, so it stays
    // on one line of the message.
    const reference = `\n云端项目文件：${JSON.stringify(path)}\n`
    this.changeDraft(draft => ({ ...draft, text: draft.text + reference }))
    this.changeTab({ tab: 'messages' })
  }

  readonly openFile = (link: string): void => {
    const { open, conditions, fileRequests } = this.state
    const { project_root, files } = this.snapshot
    const fileName = conditions.capabilities.files
      ? resolveMessageFileLink(link, '', project_root)
      : files?.find(({ name }) => name === link || link.endsWith(`/${name}`))?.name
    if (!fileName) {
      open.showLinkError('此文件暂未同步到当前会话。')
      return
    }
    this.changeTab({ tab: 'files', fileName })
    this.set({ fileRequests: fileRequests + 1 })
  }

  /** A cloud session has no browser of its own. */
  readonly openWebLink = async (url: string): Promise<void> => {
    const result = await askDesktop(() => window.desktop.openExternalLink(url), '链接暂时无法打开，请重试。')
    if (!result.ok) this.state.open.showLinkError(result.message)
  }

  private get snapshot(): CloudSessionSnapshot {
    // Until the first snapshot is there, each of its fields reads as undefined.
    return this.state.open.refresh.state.snapshot ?? {}
  }

  private get place() {
    return { target: this.state.open.target, turnId: this.snapshot.turn_id }
  }

  private get draftKey(): string {
    // While the user types ahead, this differs from the key of the open session.
    return this.drafts.keyInComposer(this.state.open.key)
  }

  private changeDraft(apply: (draft: CloudDraft) => CloudDraft): void {
    this.drafts.change(this.draftKey, apply)
  }

  private updateQueue(fields: Partial<OperationFields>): void {
    // The revision tells which state of the queue the user acted on. onApplied reads it back from
    // the body when an edit ends.
    void this.operate({ kind: 'queue.update', expected_revision: this.snapshot.composer?.revision, ...fields })
  }

  private sessionOf(target: CloudSessionTarget): OpenSession {
    const { sessionId } = target
    return new OpenSession({
      revision: this.revision,
      target,
      // A ticket is for an existing session, so a target without an id gets none.
      readTicket: () => (sessionId ? this.dependencies.readTicket({ ...target, sessionId }) : undefined),
      onWorkspace: workspace => this.onWorkspace(workspace),
      onSnapshot: (snapshot, isCurrent) => this.onSnapshot(snapshot, isCurrent),
      onOlder: () => this.notices.emit('older'),
      onChange: () => this.update(),
    })
  }

  private onWorkspace(workspace: CloudWorkspace): void {
    const { target } = this.state.open
    // This has to come before the check below, as it brings typesAhead up to date with the new
    // workspace.
    this.update({ workspace })
    this.dependencies.onCatalog(workspace)
    // The view picks a session by itself just when none is named and the user isn't already
    // writing to a new one.
    if (target.sessionId || this.state.conditions.typesAhead) return
    const sessions = workspace.sessions.filter(
      ({ project_id, archived }) => project_id === target.projectId && !archived,
    )
    // The filter made a new array, so sorting leaves the workspace's own list as it was. With
    // updated_at of 100, 300 and 200, the second session is chosen.
    const [newest] = sessions.sort((a, b) => b.updated_at - a.updated_at)
    if (!newest) return
    const shown = { ...target, sessionId: newest.id }
    // The text typed so far is added to the draft of the session found, before the view turns to
    // it.
    this.drafts.append(cloudTargetKey(target), cloudTargetKey(shown))
    this.moveTo(shown)
  }

  private onSnapshot(snapshot: CloudSessionSnapshot, isCurrent: boolean): void {
    const { session_id: sessionId, effort, permission, composer } = snapshot
    const { key, history, target } = this.state.open
    // A new session gets another id with its first message, which may have been sent from a view that was left.
    if (sessionId && sessionId !== target.sessionId && this.operations.state.phase === 'idle') {
      const renamed = { ...target, sessionId }
      // The draft moves first, so that the composer finds it under the new key. The rest of this
      // method would concern the session just left, hence the return.
      this.drafts.move(key, cloudTargetKey(renamed))
      this.moveTo(renamed)
      return
    }
    const { items, cursor } = history.state
    this.operations.dropEchoesIn(items, composer)
    // A cursor means that older items are still unread, so the message of an echo may lie above
    // those held, where the line before can't find it.
    if (isCurrent && cursor !== null) this.operations.dropEchoesAbove(key)
    const isCloudPermission =
      permission === 'workspace' || permission === 'workspace_auto' || permission === 'read_only'
    // Until the drafts are loaded, a stored choice can't be told from a missing one, and the
    // session's settings would replace it.
    const hasNoChoice = this.drafts.state.ready && !this.drafts.of(key).settings
    const settings = effort && isCloudPermission && { effort, permission }
    // The session's last settings serve as a first choice, and need both an effort and one of the
    // three permissions above.
    if (settings && hasNoChoice) this.drafts.change(key, draft => ({ ...draft, settings }))
  }

  private onApplied(operation: CloudPendingOperation, { result }: CloudReceipt): void {
    const { open } = this.state
    const { target } = open
    // The user may have turned to another session since. An operation of a different one must not
    // move the view or end an edit there.
    if (cloudTargetKey(pendingOperationTarget(operation)) === open.key) {
      if (endsEditOf(open.state.editing?.id, operation)) open.leaveEditing(operation.body.expected_revision)
      // The first message can give a new session its real id. A result without ids leaves the
      // target as it is.
      const { project_id: projectId = target.projectId, session_id: sessionId = target.sessionId } = result
      this.moveTo({ ...target, projectId, sessionId })
    }
    // If moveTo has opened another session, that one was just started and does its own reading.
    if (open === this.state.open) open.refresh.restart()
  }

  /** It is still the same place to the user, who stays on the same tab. */
  private moveTo(target: CloudSessionTarget): void {
    // The old key and target are taken now, because turnTo replaces the open session and the tab
    // has to be copied from the old key.
    const { key, target: before } = this.state.open
    if (cloudTargetKey(target) === key) return
    const { sessionId } = before
    if (sessionId && target.sessionId) {
      // A pin can be moved just between two sessions that have ids.
      sessionShortcutsOf(this.revision).movePin({ ...before, sessionId }, { id: target.sessionId })
    }
    this.turnTo(target)
    this.tabs.update(cloudTargetKey(target), this.tabs.of(key))
  }

  private update(patch: Partial<CloudSessionState> = {}): void {
    // The patch isn't in the state yet, so it is laid over it here and the conditions fit the new
    // values.
    const { open, workspace, availableWidth, folded, hidden } = { ...this.state, ...patch }
    const { phase, echoes, operation } = this.operations.state
    const { tree, error: treeError } = open.agents.state
    const draftKey = this.drafts.keyInComposer(open.key)
    // Once an edit is on its way to the computer, what is typed belongs to the next message.
    const queued = open.state.editing
    const editing = operation && endsEditOf(queued?.id, operation) ? undefined : queued
    const conditions = conditionsOf({
      workspace,
      availableWidth,
      folded,
      hidden,
      target: open.target,
      snapshot: open.refresh.state.snapshot,
      // The last tree of a computer that has stopped would keep the session active for good.
      treeStatus: treeError ? undefined : tree?.treeStatus,
      busy: phase !== 'idle',
      hasSubmission: this.operations.hasSubmission,
      echoes: echoes.filter(({ targetKey }) => targetKey === open.key),
      draft: this.drafts.of(draftKey),
      typesAhead: draftKey !== open.key,
      editText: editing?.text,
      tab: this.tabs.of(open.key).tab,
    })
    // The conditions are stored before the message goes, because send reads them from the state.
    this.set({ ...patch, editing, conditions: keepUnchanged(this.state.conditions, conditions) })
    const settings = this.dueWith
    if (!settings || !conditions.canSend) return
    // Cleared first: sending changes the engine's state, which calls update again, and the message
    // could go twice.
    this.dueWith = undefined
    this.send(settings)
  }
}

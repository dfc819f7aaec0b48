import type { AnswerSelection } from '../../../common/sharing/index.ts'
import { documentToDraft, type QueueItem } from '../../../common/workbench/index.ts'
import { type CloudReadTicket, endAll, perRevision, Store } from '../../base/index.ts'
import { type CloudSessionTarget, type CloudWorkspace, cloudTargetKey } from '../client/index.ts'
import { AgentTreeStore } from './agent-tree-store.ts'
import { SessionHistory } from './session-history.ts'
import { type CloudSessionSnapshot, SessionRefresh } from './session-refresh.ts'

export interface QueuedEdit {
  id: string
  /** As the message waits in the queue. */
  original: string
  text: string
}

interface OpenSessionState {
  /** The queued message that the computer holds open for an edit. */
  editing?: QueuedEdit
  /** The share dialog is open: on an answer, or else on the whole conversation. */
  sharing?: { answer?: AnswerSelection }
  /** Why a link in the conversation didn't open. */
  linkError?: string
}

const linkErrorMs = 6000
/** The newest of each target. They outlast the view, as drafts do. */
const queuedEditsOf = perRevision(() => new Map<string, QueuedEdit>())

interface OpenSessionDependencies {
  revision: number
  target: CloudSessionTarget
  readTicket: () => CloudReadTicket | undefined
  onWorkspace: (workspace: CloudWorkspace) => void
  onSnapshot: (snapshot: CloudSessionSnapshot, isCurrent: boolean) => void
  onOlder: () => void
  onChange: () => void
}

/** All that is read for one target. It ends when the view turns to another, so no late answer can reach that. */
export class OpenSession extends Store<OpenSessionState> {
  readonly target: CloudSessionTarget
  readonly key: string
  readonly history: SessionHistory
  readonly refresh: SessionRefresh
  readonly agents: AgentTreeStore
  private readonly edits: Map<string, QueuedEdit>
  private lastStatus?: string
  /** While the computer is slow, the service answers with a page from before the edit's end. */
  private editedRevision: unknown
  private cancelLinkError?: () => void

  constructor(private readonly dependencies: OpenSessionDependencies) {
    super({})
    this.target = dependencies.target
    this.key = cloudTargetKey(this.target)
    this.edits = queuedEditsOf(dependencies.revision)
    this.history = new SessionHistory(dependencies)
    this.agents = new AgentTreeStore(dependencies.revision, this.target)
    this.refresh = new SessionRefresh({
      ...dependencies,
      history: this.history,
      onWorkspace: workspace => this.takeWorkspace(workspace),
      onSnapshot: (snapshot, isCurrent) => this.takeSnapshot(snapshot, isCurrent),
    })
  }

  protected override onStart(): void {
    const { onChange } = this.dependencies
    const parts = [this.history, this.agents, this.refresh]
    this.endWithView(this.subscribe(onChange), ...parts.map(part => endAll(part.subscribe(onChange), part.start())))
  }

  editQueued(text: string): void {
    if (!this.state.editing) return
    const editing = { ...this.state.editing, text }
    this.edits.set(this.key, editing)
    this.set({ editing })
  }

  /** The queue had that revision when the edit was sent. */
  leaveEditing(revision: unknown): void {
    this.editedRevision = revision
    this.edits.delete(this.key)
    this.set({ editing: undefined })
  }

  share(sharing: OpenSessionState['sharing']): void {
    this.set({ sharing })
  }

  showLinkError(linkError: string): void {
    this.cancelLinkError?.()
    this.set({ linkError })
    this.cancelLinkError = this.timers.after(linkErrorMs, () => this.set({ linkError: undefined }))
  }

  private takeWorkspace(workspace: CloudWorkspace): void {
    this.agents.enable(workspace.computer.capabilities.agents === true)
    this.dependencies.onWorkspace(workspace)
  }

  private takeSnapshot(snapshot: CloudSessionSnapshot, isCurrent: boolean): void {
    // The tree's status goes before the snapshot's, and by itself would follow only seconds later.
    const status = `${snapshot.status} ${snapshot.treeStatus}`
    if (this.lastStatus && this.lastStatus !== status) this.agents.restart()
    this.lastStatus = status

    const { items = [], editingId, revision } = snapshot.composer ?? {}
    const edited = revision === this.editedRevision ? undefined : items.find(({ id }) => id === editingId)
    if (edited?.id !== this.state.editing?.id) {
      this.set({ editing: edited && this.editOf(edited) })
    }
    this.dependencies.onSnapshot(snapshot, isCurrent)
  }

  private editOf({ id, document }: QueueItem): QueuedEdit {
    const { text } = documentToDraft(document)
    const begun = this.edits.get(this.key)
    return begun?.id === id && begun.original === text ? begun : { id, original: text, text }
  }
}

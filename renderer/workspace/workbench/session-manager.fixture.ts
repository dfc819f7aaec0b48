import { aConversation } from '../../../common/conversation/conversation.fixture.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import {
  appendLocalFileReference,
  emptySessionDraft,
  type WorkbenchKind,
  type WorkbenchRequest,
  type WorkbenchView,
} from '../../../common/workbench/index.ts'
import { aSessionRow, aWorkbenchView } from '../../../common/workbench/workbench.fixture.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'

export const conflictText = '另一输入框已更新草稿，请核对后再发送。'

/** Keeps drafts and the selection as the session manager does. A test decides when each result reaches the window. */
export class FakeSessionManager {
  /** By session id. */
  drafts: Record<string, string> = { s1: '', s2: '', s3: '' }
  selected: string | null = 's1'
  /** What was in the composer before a queued message came there to be edited. */
  backup = ''
  readonly sent: string[] = []
  readonly requests: WorkbenchRequest[] = []
  /** What every view holds beside drafts and selection. */
  fields: Partial<WorkbenchView> = {}
  private readonly plans: Partial<Record<WorkbenchKind, ((work: () => WorkbenchView) => Promise<WorkbenchView>)[]>> = {}

  constructor(readonly fake = new FakeDesktop()) {
    fake.answer('vrd:recover-connection', () => null)
    fake.answer('vrd:workbench', request => {
      this.requests.push(request)
      const work = () => this.carryOut(request)
      return this.plans[request.kind]?.shift()?.(work) ?? work()
    })
  }

  /** The next request of this kind is carried out at once. Its result arrives when the returned function is called. */
  delay(kind: WorkbenchKind): () => void {
    const arrival = deferred()
    this.plan(kind, async work => {
      const view = work()
      await arrival.promise
      return view
    })
    return arrival.resolve
  }

  /** The next request of this kind fails: as a refusal, or as a call that is lost. */
  fail(kind: WorkbenchKind, error: Error, { halfDone = false } = {}): void {
    this.plan(kind, async work => {
      if (halfDone) work()
      throw error
    })
  }

  announce(): void {
    this.fake.push('vrd:workbench-change')
  }

  /** A new session gets the id of its thread. */
  startThread(): void {
    if (!this.selected?.startsWith('draft:')) return
    const { [this.selected]: text = '', ...others } = this.drafts
    this.drafts = { ...others, thread: text }
    this.selected = 'thread'
  }

  private plan(kind: WorkbenchKind, step: (work: () => WorkbenchView) => Promise<WorkbenchView>): void {
    this.plans[kind] = [...(this.plans[kind] ?? []), step]
  }

  private carryOut(request: WorkbenchRequest): WorkbenchView {
    if (request.kind === 'draft' && request.text !== undefined) {
      const stored = this.drafts[request.sessionId]
      if (stored === undefined) throw new DesktopError('INVALID_THREAD', '会话草稿已失效。')
      if (request.expectedText !== stored) throw new DesktopError('DRAFT_CHANGED', conflictText)
      this.drafts[request.sessionId] = request.text
    } else if (request.kind === 'agentReference') {
      this.drafts[request.sessionId] = appendLocalFileReference(request.expectedText ?? '', request.path)
    } else if (request.kind === 'composer' && ['enqueue', 'sendNow'].includes(request.operation.type)) {
      this.sent.push(this.drafts[request.sessionId] ?? '')
      this.drafts[request.sessionId] = ''
      this.startThread()
    } else if (request.kind === 'composer' && request.operation.type === 'saveEdit') {
      this.drafts[request.sessionId] = this.backup
    } else if (request.kind === 'sessionOpen') {
      this.selected = request.id
    } else if (request.kind === 'sessionNew') {
      this.selected = 'draft:new'
      this.drafts[this.selected] = ''
    } else if (request.kind === 'agentView' && this.fields.agentTree) {
      const selectedState = request.threadId === null ? null : aConversation()
      Object.assign(this.fields.agentTree, { selectedThreadId: request.threadId, selectedState })
    }
    return this.view()
  }

  private view(): WorkbenchView {
    const { selected: sessionId, drafts } = this
    const view = aWorkbenchView({
      sessionId,
      sessions: Object.keys(drafts).map(id => aSessionRow({ id, name: `会话 ${id}` })),
      draft: { ...emptySessionDraft(), text: drafts[sessionId ?? ''] ?? '' },
      state: sessionId ? aConversation() : null,
      ...this.fields,
    })
    return structuredClone(view)
  }
}

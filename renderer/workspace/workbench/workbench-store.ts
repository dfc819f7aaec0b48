import type { BridgeResult, DesktopApi } from '../../../common/bridge/index.ts'
import { appendLocalFileReference, type WorkbenchView } from '../../../common/workbench/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { askDesktop, Store, valueOrThrow } from '../../base/index.ts'
import type { DraftMark } from './composer-draft.ts'
import { ComposerDrafts } from './composer-drafts.ts'
import { isSameConversation, mergeWorkbenchView } from './merge-view.ts'
import {
  isSelectionRequest,
  mutatesDraft,
  needsLeaveGuards,
  sendsMessage,
  sessionIdOf,
  type ViewRequest,
} from './request-classes.ts'
import { connectionCheckFailure, WorkbenchConnection } from './workbench-connection.ts'

export interface WorkbenchState {
  view: WorkbenchView | null
  /** As the composer shows it, saved or not. */
  text: string
  error: string
  /** An `execute` runs. */
  busy: boolean
  /** That `execute` sends a message. */
  sending: boolean
  stopping: boolean
  /** A new session is on its way, and `text` is meant for that one. */
  opening: boolean
}

interface WorkbenchDependencies {
  desktop: DesktopApi
  /** Returns false when what is shown must not be left. */
  beforeNavigation: () => Promise<boolean>
  /** Grows with each move of the page, so that a newer one cancels a selection that is under way. */
  navigationVersion: () => number
  /** Of the page that is just opening. */
  firstMoves: () => Promise<void>
}

type ViewResult = BridgeResult<WorkbenchView>

/** One `execute`, from the moment at which its request leaves. */
interface Operation {
  request: ViewRequest
  adoptDraft: boolean
  rewritesDraft: boolean
  mark: DraftMark | undefined
  isValid: () => boolean
}

const changeDelayMs = 80

/** The window's model of the open session. The README says in which order its requests may meet. */
export class WorkbenchStore extends Store<WorkbenchState> {
  /** `historyMore` comes just before the older items are shown, `renamed` once the open session has another id. */
  readonly notices = new Emitter<{ historyMore: []; composerWanted: []; renamed: [formerId: string] }>()
  readonly connection: WorkbenchConnection
  private readonly drafts: ComposerDrafts
  private readonly stopsUnderWay = new Set<string>()
  private requestSequence = 0
  private agentSequence = 0
  private refreshing?: Promise<ViewResult | undefined>
  private refreshAgain = false
  private refreshDue = false
  /** Of a message that is being sent. That takes long, so reloads go on beside it. */
  private liveSessionId?: string
  /** What was typed since a new session was asked for, and whether Enter came behind it. */
  private early?: { text: string; isSent: boolean }

  constructor(private readonly dependencies: WorkbenchDependencies) {
    super({ view: null, text: '', error: '', busy: false, sending: false, stopping: false, opening: false })
    const { desktop } = dependencies
    this.connection = new WorkbenchConnection({ desktop, reload: () => this.refresh({ quiet: true }) })
    this.drafts = new ComposerDrafts({
      request: request => desktop.workbench(request),
      timers: this.timers,
      onAutosaveFailed: message => this.setError(message),
      onRecovered: message => this.state.error === message && this.setError(''),
    })
  }

  get selectedSession(): string | null {
    return this.state.view?.sessionId ?? null
  }

  protected override onStart(): void {
    const stopListening = this.dependencies.desktop.onWorkbench(() => this.invalidate())
    this.endWithView(stopListening, this.connection.start(), () => void this.saveLastTime())
    // The first look loads the session that was open last, and one that the user has chosen would wait for that.
    void this.dependencies.firstMoves().then(() => this.refresh())
  }

  setError(error: string): void {
    this.set({ error })
  }

  edit(text: string): void {
    if (this.ended) return
    if (this.early) this.early = { text, isSent: false }
    else this.drafts.current?.edit(text)
    this.set({ text })
  }

  /** What is typed and sent while `open` runs goes to the session that it opens. Without one, the words stay here. */
  async typeAhead(open: () => Promise<boolean>): Promise<void> {
    this.early = { text: '', isSent: false }
    this.set({ text: '', opening: true })
    this.notices.emit('composerWanted')
    let hasOpened = false
    let isSent = false
    try {
      hasOpened = await open()
    } finally {
      isSent = this.placeEarlyText()
    }
    const { view } = this.state
    if (!hasOpened || !isSent || !view?.sessionId) return
    const { sessionId, composer } = view
    const operation = { type: 'enqueue' } as const
    await this.execute({ kind: 'composer', sessionId, revision: composer.revision, operation }, { adoptDraft: true })
  }

  /** For an Enter that comes before the new session does. */
  sendOnceOpen(): void {
    if (this.early?.text.trim()) this.early.isSent = true
  }

  /** Saves the draft. Rejects with the words to show. */
  async flush({ force = false } = {}): Promise<void> {
    await this.drafts.current?.flush(force)
  }

  /** Returns the result if it counted. A quiet one isn't reported to the connection. */
  async refresh({ quiet = false } = {}): Promise<ViewResult | undefined> {
    if (this.ended) return undefined
    if (this.state.busy && !this.liveSessionId) {
      this.refreshAgain = true
      return undefined
    }
    if (this.refreshing && !quiet) {
      this.refreshAgain = true
      // The read that is under way may be older than what the caller wants to see.
      return this.refreshing.then(() => this.refreshing)
    }
    this.refreshing ??= this.reload(quiet).finally(() => {
      this.refreshing = undefined
      this.refreshIfOwed()
    })
    return this.refreshing
  }

  /** Returns whether it was done and the page is still where it was. A failure is shown, never thrown. */
  async execute(request: ViewRequest, { adoptDraft = false } = {}): Promise<boolean> {
    if (this.ended) return false
    if (request.kind === 'stop') return this.stop(request.sessionId)
    const { beforeNavigation, navigationVersion } = this.dependencies
    const version = navigationVersion()
    const isValid = () => !this.ended && (!isSelectionRequest(request) || version === navigationVersion())
    if (needsLeaveGuards(request, this.state.view) && !(await beforeNavigation())) return false
    if (this.state.busy || !isValid()) return false

    this.set({ busy: true, error: '', sending: sendsMessage(request) })
    const operation: Operation = { request, adoptDraft, rewritesDraft: false, mark: undefined, isValid }
    try {
      const unsaved = await this.flush().catch(messageOf)
      if (unsaved === undefined) return isValid() && (await this.perform(operation))
      await this.showFailure(unsaved, operation)
      return false
    } finally {
      this.set({ busy: false, sending: false })
      this.refreshIfOwed()
    }
  }

  /** Resolves once no `execute` runs and no new session is being opened. */
  async idle(): Promise<void> {
    while (this.state.busy || this.state.opening) {
      const { promise, resolve } = deferred()
      const unsubscribe = this.subscribe(resolve)
      await promise
      unsubscribe()
    }
  }

  /** For answers to the agent, which must get through while a message is being sent. Rejects with the words to show. */
  async sessionAction(request: ViewRequest): Promise<WorkbenchView> {
    const mark = this.drafts.current?.mark()
    const result = await this.send(request)
    if (!result.ok) void this.refresh()
    const view = valueOrThrow(result)
    const sessionId = sessionIdOf(request)
    if (sessionId === this.selectedSession && sessionId === view.sessionId) this.accept(view, mark)
    return view
  }

  /** Null selects the main agent. Returns false when it was overtaken; rejects with the words to show. */
  async selectAgent(threadId: string | null): Promise<boolean> {
    const sessionId = this.selectedSession
    if (this.ended || !sessionId) return false
    const sequence = ++this.agentSequence
    const mark = this.drafts.current?.mark()
    const result = await this.send({ kind: 'agentView', sessionId, threadId, observed: true })
    if (this.ended || sessionId !== this.selectedSession || sequence !== this.agentSequence) return false
    this.accept(valueOrThrow(result), mark)
    return true
  }

  /** Returns whether it is to be sent. */
  private placeEarlyText(): boolean {
    const { text = '', isSent = false } = this.early ?? {}
    this.early = undefined
    const kept = this.drafts.current?.text ?? ''
    this.set({ text: kept, opening: false })
    if (text) this.edit(kept ? `${kept}\n${text}` : text)
    return isSent
  }

  private async stop(sessionId: string): Promise<boolean> {
    if (this.stopsUnderWay.has(sessionId)) return false
    this.stopsUnderWay.add(sessionId)
    this.set({ stopping: true, error: '' })
    const mark = this.drafts.current?.mark()
    const result = await this.send({ kind: 'stop', sessionId }, '停止未完成，请重试。')
    this.stopsUnderWay.delete(sessionId)
    if (sessionId !== this.selectedSession) return result.ok
    if (result.ok) this.accept(result.value, mark)
    else this.setError(result.message)
    this.set({ stopping: false })
    return result.ok
  }

  private invalidate(): void {
    if (this.refreshDue) return
    this.refreshDue = true
    this.timers.after(changeDelayMs, () => {
      this.refreshDue = false
      void this.refresh()
    })
  }

  private refreshIfOwed(): void {
    if (!this.refreshAgain) return
    this.refreshAgain = false
    void this.refresh()
  }

  private async reload(quiet: boolean): Promise<ViewResult | undefined> {
    const live = this.liveSessionId
    const mark = this.drafts.current?.mark()
    const isNewest = this.number()
    const result = await this.dependencies.desktop
      .workbench({ kind: 'snapshot' })
      .catch(() => connectionCheckFailure('工作台状态暂时无法读取，请重试。'))
    // Sending gives a new session another id. The send's own result brings that, together with the emptied draft.
    const leftLive = live && (live !== this.selectedSession || (result.ok && live !== result.value.sessionId))
    if (!isNewest() || leftLive) return undefined
    if (result.ok) this.accept(result.value, mark)
    if (!quiet) this.connection.report(result)
    return result
  }

  private async perform(planned: Operation): Promise<boolean> {
    const { request } = planned
    const draft = this.drafts.current
    const rewritesDraft = draft !== undefined && mutatesDraft(request, draft.sessionId)
    const operation = { ...planned, rewritesDraft, mark: draft?.mark() }
    const release = rewritesDraft ? draft.hold() : undefined
    if (request.kind === 'composer' && sendsMessage(request)) this.liveSessionId = request.sessionId
    const isNewest = this.number()
    try {
      const expected = request.kind === 'agentReference' ? { expectedText: draft?.savedText } : {}
      const result = await this.send({ ...request, ...expected })
      this.liveSessionId = undefined
      if (!result.ok) await this.showFailure(result.message, operation)
      else if (rewritesDraft && draft === this.drafts.current) this.takeRewrite(result.value, operation, isNewest())
      else if (operation.isValid() && isNewest()) this.takeResult(result.value, operation)
      return result.ok && operation.isValid()
    } finally {
      release?.()
    }
  }

  /** Also after the page has gone, so that the last save neither repeats nor overwrites the desktop's new draft. */
  private takeRewrite(view: WorkbenchView, { request, mark }: Operation, isNewest: boolean): void {
    const draft = this.drafts.current
    if (draft && mark && view.sessionId) {
      const kept = draft.textAfter(view.draft.text, mark)
      const text = request.kind === 'agentReference' ? appendLocalFileReference(draft.text, request.path) : kept
      this.drafts.rename(view.sessionId)
      draft.replace(view.draft.text, text)
    }
    if (isNewest || view.sessionId !== this.selectedSession) this.accept(view)
    else this.set({ text: this.early?.text ?? draft?.text })
    if (request.kind === 'agentReference' && !this.ended) this.notices.emit('composerWanted')
  }

  private takeResult(view: WorkbenchView, { request, adoptDraft, mark }: Operation): void {
    const draft = this.drafts.current
    const isUntouched = draft?.sessionId === view.sessionId && mark && !draft.isEditedSince(mark) && !draft.dirty
    if (adoptDraft && isUntouched) draft.replace(view.draft.text)
    if (request.kind === 'historyMore') this.notices.emit('historyMore')
    this.accept(view, mark)
  }

  /** A request that failed may have done half of its work, so the view is read again. */
  private async showFailure(message: string, operation: Operation): Promise<void> {
    if (!operation.isValid()) return
    this.setError(message)
    const isNewest = this.number()
    const { view: shown } = this.state
    const draft = this.drafts.current
    const mark = draft?.mark()
    const result = await this.send({ kind: 'snapshot' })
    if (!result.ok || !operation.isValid() || !isNewest()) return
    const view = result.value
    const { text } = view.draft
    // The message is in the queue by now, and would be sent twice if it stayed in the composer as well.
    const wasTaken = operation.rewritesDraft && shown && isSameConversation(shown, view) && text !== draft?.savedText
    if (wasTaken && draft && operation.mark) draft.replace(text, draft.textAfter(text, operation.mark))
    this.accept(view, mark)
  }

  /** `mark` is where the draft stood when the view was asked for. Without one, the composer keeps its text. */
  private accept(next: WorkbenchView, mark?: DraftMark): void {
    if (this.ended) return
    const { view, stopping } = this.state
    const formerId = view && isSameConversation(view, next) ? view.sessionId : null
    if (formerId && next.sessionId) this.drafts.rename(next.sessionId)
    if (this.drafts.current?.sessionId === next.sessionId) this.drafts.current.follow(next.draft.text, mark)
    else this.drafts.switchTo(next)
    this.set({
      view: mergeWorkbenchView(view, next),
      text: this.early?.text ?? this.drafts.current?.text ?? next.draft.text,
      stopping: stopping && view?.sessionId === next.sessionId,
    })
    if (formerId && formerId !== next.sessionId) this.notices.emit('renamed', formerId)
  }

  /** Numbers a request. Returns the test whether its result is still the one to show. */
  private number(): () => boolean {
    const sequence = ++this.requestSequence
    return () => !this.ended && sequence === this.requestSequence
  }

  private send(request: ViewRequest, messageIfUnanswered = '操作失败'): Promise<ViewResult> {
    return askDesktop(() => this.dependencies.desktop.workbench(request), messageIfUnanswered)
  }

  private async saveLastTime(): Promise<void> {
    const code = 'DRAFT_SAVE_FAILED'
    const report = { id: newId(), message: code, errorCode: code, module: 'renderer.workbench', stage: 'unmount' }
    await this.drafts.flushAll().catch(() => askDesktop(() => this.dependencies.desktop.reportError(report)))
  }
}

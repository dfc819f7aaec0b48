/*
 * Answers the agent's requests to show a part of the workspace. An incoming request becomes the
 * pending one and the page is asked to show it, while a timer checks the document until the view
 * is on screen, has failed or is over. All endings go through settle, which stops the timer,
 * clears the pending request and sends the reply. A click or a key press ends a request early.
 */
import type { WorkspaceShowReply, WorkspaceShowRequest, WorkspaceView } from '../../../common/agent/index.ts'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { askDesktop, type CancelTimer, isLaidOut, isWindowWatched, Store } from '../../base/index.ts'

export interface ShownWorkspace {
  /** The open session. */
  taskId: () => string | null
  view: () => WorkspaceView
  /** Returns false for what the page can't show. */
  show: (view: WorkspaceView, path?: string) => boolean
  fileReady: (path: string) => boolean
}

/**
 * Two views share the apps element, so finding it is not enough; isOnScreen also compares the
 * workspace's current view with the requested one.
 */
const viewElements: Record<WorkspaceView, string> = {
  chat: '.vrd-chat-workspace',
  files: '.vrd-files-host',
  web: '.vrd-research-browser',
  apps: '.vrd-apps-page',
  sandbox: '.vrd-apps-page',
}
/**
 * If one of these is open when a request arrives, the request is refused at once.
 */
const modals = '.vrd-modal-backdrop, dialog[open], [popover]:popover-open'
const alerts = ':is(.vrd-notice, .vrd-browser-error)[role=alert], .vrd-preview-host [role=alert]'
const checkIntervalMs = 100

/** Shows the view that the agent asks for, and says so only once it is really on screen. The user always wins. */
export class AgentViewRequests extends Store<{ pending: WorkspaceShowRequest | null }> {
  private stopChecking?: CancelTimer

  constructor(private readonly dependencies: { desktop: DesktopApi; workspace: ShownWorkspace }) {
    super({ pending: null })
  }

  protected override onStart(): void {
    const { desktop } = this.dependencies
    // Also passed to endWithView below, so that a request still pending when the store ends gets
    // its reply.
    const yieldToUser = () => this.settle('USER_NAVIGATION')
    // Capturing on the window sees the event before handlers further down can stop it. The signal
    // takes both listeners away with the store.
    const listening = { capture: true, signal: this.signal }
    window.addEventListener('pointerdown', yieldToUser, listening)
    window.addEventListener('keydown', yieldToUser, listening)
    this.endWithView(
      desktop.onWorkspaceShow(request => this.receive(request)),
      desktop.onAppSettings(result => {
        // A missing result counts as disabled, but only a request for 'web' is ended by it.
        if (result?.settings.agentBrowserToolsEnabled || this.state.pending?.view !== 'web') return
        this.settle('BROWSER_TOOLS_DISABLED')
      }),
      yieldToUser,
    )
  }

  private receive(request: WorkspaceShowRequest): void {
    const { workspace } = this.dependencies
    // There is one pending request at a time, so an earlier one is answered before it is replaced.
    // With none pending this does nothing.
    this.settle('USER_NAVIGATION')
    this.set({ pending: request })
    // Started before the page is asked, because the settle calls below must find a timer to stop.
    this.stopChecking = this.timers.every(checkIntervalMs, () => this.check(request))
    if (this.isOver(request) || document.querySelector(modals)) this.settle('UI_NOT_VISIBLE')
    else if (request.view === 'web') void this.admitBrowser(request)
    else if (!workspace.show(request.view, request.path)) this.settle('UI_NOT_VISIBLE')
  }

  /** The agent may point at the browser, but never move the user into it. */
  private async admitBrowser(request: WorkspaceShowRequest): Promise<void> {
    const { desktop, workspace } = this.dependencies
    if (workspace.view() !== 'web') return this.settle('USER_NAVIGATION_REQUIRED')
    const result = await askDesktop(() => desktop.appSettings())
    const isEnabled = result.ok && result.value.settings.agentBrowserToolsEnabled
    // Another request may have become pending while the settings were being read, and must not be
    // ended by this answer.
    if (!isEnabled && this.state.pending === request) this.settle('BROWSER_TOOLS_DISABLED')
  }

  /**
   * Runs at each interval. When no branch applies, the request stays pending for the next look, at
   * the latest until it expires.
   */
  private check(request: WorkspaceShowRequest): void {
    const { view, path } = request
    const element = document.querySelector(viewElements[view])
    // While a file loads, the one before it is still shown, and may have failed.
    const hasFailed = () => !element?.querySelector('[data-load-phase=loading]') && element?.querySelector(alerts)
    // A requested file must be reported ready, and the browser must have its surface; otherwise
    // being on screen is enough.
    const isReady = () =>
      (!path || this.dependencies.workspace.fileReady(path)) &&
      (view !== 'web' || element?.querySelector('.vrd-research-surface'))
    if (this.isOver(request)) this.settle('USER_NAVIGATION')
    else if (path && hasFailed()) this.settle('PREVIEW_FAILED')
    else if (this.isOnScreen(request) && isReady()) this.settle()
  }

  private isOver({ taskId, expiresAt }: WorkspaceShowRequest): boolean {
    return taskId !== this.dependencies.workspace.taskId() || expiresAt < Date.now()
  }

  private isOnScreen({ taskId, view }: WorkspaceShowRequest): boolean {
    const { workspace } = this.dependencies
    const element = document.querySelector(viewElements[view])
    const isChosen = taskId === workspace.taskId() && view === workspace.view()
    return isChosen && element !== null && isLaidOut(element) && isWindowWatched()
  }

  private settle(error?: WorkspaceShowReply['error']): void {
    const request = this.state.pending
    if (!request) return
    // Cleared before the reply is sent, so a second call for the same request finds nothing and no
    // second reply goes out.
    this.stopChecking?.()
    this.set({ pending: null })
    // Measured at this moment and not derived from the error: after a click ends a request, its
    // view may well be on screen.
    const reply: WorkspaceShowReply = { ...request, view_visible: this.isOnScreen(request) }
    if (request.path) reply.file_status = error ? 'failed' : 'previewed'
    if (error) reply.error = error
    void askDesktop(() => this.dependencies.desktop.workspaceShowReply(reply))
  }
}

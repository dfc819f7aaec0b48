import type { DesktopApi } from '../../common/bridge/index.ts'
import {
  type BrowserAction,
  type BrowserCommand,
  type BrowserTabState,
  type BrowserTaskState,
  parseAddressOrSearch,
} from '../../common/browser/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import { Emitter } from '../../lib/pure/emitter.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import { SerialQueue } from '../../lib/pure/waiting/serial-queue.ts'
import {
  askDesktop,
  buildControlLease,
  type ControlLease,
  controlErrorApplies,
  isLastingControlError,
  Store,
} from '../base/index.ts'

/** A link that is to be opened. A new `serial` asks anew. */
export interface BrowserOpenRequest {
  taskId: string
  url: string
  serial: string
}

interface BrowserChromeState {
  /** None until the first answer or push. */
  task?: BrowserTaskState
  error?: { message: string; scope: ControlLease }
  /** The desktop keeps a task's notice, which would come back with each tab. */
  dismissedNotice?: string
  linkFailed: boolean
}

interface BrowserChromeDependencies {
  desktop: Pick<DesktopApi, 'researchBrowser' | 'onResearchBrowser'>
  taskId: string
  linkOpened(link: BrowserOpenRequest): void
}

export const hiddenSurface = {
  kind: 'present',
  visible: false,
  obscured: true,
  bounds: { x: 0, y: 0, width: 0, height: 0 },
} as const

export function selectActiveTab({ task }: BrowserChromeState): BrowserTabState | undefined {
  return task?.tabs.find(({ id }) => id === task.activeId)
}

export function selectNotice({ task, dismissedNotice }: BrowserChromeState): string | undefined {
  return task?.notice === dismissedNotice ? undefined : task?.notice
}

/** One task's browser as the desktop last told of it, and the requests to it. Another task or account gets a new one. */
export class BrowserChromeStore extends Store<BrowserChromeState> {
  /** From keys pressed in a page, and from the desktop's menus. */
  readonly commands = new Emitter<{ command: [command: BrowserCommand] }>()
  private readonly links = new SerialQueue()
  private link: BrowserOpenRequest | undefined
  private appliedCount = 0

  constructor(private readonly dependencies: BrowserChromeDependencies) {
    super({ linkFailed: false })
  }

  protected override onStart(): void {
    const { desktop, taskId } = this.dependencies
    this.endWithView(
      desktop.onResearchBrowser(event => {
        if (event.kind === 'state') this.apply(event.state)
        else if (event.taskId === taskId) this.commands.emit('command', event.command)
      }),
      () => this.hidePage(),
    )
    void this.send({ kind: 'state' })
  }

  /** Resolves to whether it was done. Before the first state there is nothing to act on. */
  async send(action: BrowserAction, requestId = newId()): Promise<boolean> {
    const { desktop, taskId } = this.dependencies
    const { task } = this.state
    if (this.ended || (!task && action.kind !== 'state')) return false
    // A tab that can't be opened leaves the user in the one before, and has to say so there.
    const isAboutOwnTab = 'tabId' in action && action.kind !== 'activate'
    const scope = this.scopeOf(isAboutOwnTab ? action.tabId : task?.activeId)
    const { appliedCount } = this
    const request = { ...action, taskId, ownerEpoch: task?.ownerEpoch, requestId }
    const result = await askDesktop(() => desktop.researchBrowser(request), '网页操作未完成，请重试。')
    if (!result.ok) {
      const error = { message: result.message, scope }
      if (controlErrorApplies(error, this.state.task)) this.set({ error })
      return false
    }
    // A push that came meanwhile is newer than this answer.
    if (appliedCount === this.appliedCount) this.apply(result.value)
    if (action.kind !== 'state' && action.kind !== 'present') this.dropErrorBefore(scope)
    return true
  }

  /** In the active tab. */
  go(url: string): void {
    const tab = selectActiveTab(this.state)
    void this.send(tab ? { kind: 'navigate', tabId: tab.id, url } : { kind: 'create', url })
  }

  /** Returns whether the text led somewhere. */
  submitAddress(text: string): boolean {
    try {
      const url = parseAddressOrSearch(text)
      if (url) this.go(url)
      return url !== undefined
    } catch (error) {
      this.set({ error: { message: messageOf(error), scope: this.scopeOf(this.state.task?.activeId) } })
      return false
    }
  }

  /** A start tab has no page to act on. */
  actOnPage(kind: 'back' | 'forward' | 'reload' | 'stop'): void {
    const tab = selectActiveTab(this.state)
    if (tab?.kind === 'website') void this.send({ kind, tabId: tab.id })
  }

  /** `message` is what the user has read there: an error, or else the task's notice. */
  dismiss(message: string): void {
    const { task, dismissedNotice } = this.state
    this.set({ error: undefined, dismissedNotice: message === task?.notice ? message : dismissedNotice })
  }

  openLink(link: BrowserOpenRequest): void {
    if (link.serial === this.link?.serial) return
    this.link = link
    this.retryLink()
  }

  /** It repeats the request's id, so an attempt that failed only on its way back opens no second tab. */
  retryLink(): void {
    const { link } = this
    void this.links.run(async () => {
      if (!link || link !== this.link) return
      this.set({ linkFailed: false })
      if (!this.state.task) await this.send({ kind: 'state' })
      const isOpen = link === this.link && (await this.send({ kind: 'create', url: link.url }, link.serial))
      if (isOpen) this.dependencies.linkOpened(link)
      else if (link === this.link) this.set({ linkFailed: true })
    })
  }

  private apply(task: BrowserTaskState): void {
    if (task.taskId !== this.dependencies.taskId) return
    this.appliedCount++
    const { dismissedNotice } = this.state
    this.set({ task, dismissedNotice: task.notice === dismissedNotice ? dismissedNotice : undefined })
  }

  private scopeOf(tabId: string | null = null): ControlLease {
    const { taskId } = this.dependencies
    return buildControlLease(this.state.task ?? { taskId, activeId: null, tabs: [] }, taskId, tabId)
  }

  private dropErrorBefore({ createdAt }: ControlLease): void {
    const { error } = this.state
    if (error && error.scope.createdAt <= createdAt && !isLastingControlError(error.message)) {
      this.set({ error: undefined })
    }
  }

  private hidePage(): void {
    const { desktop, taskId } = this.dependencies
    const { task } = this.state
    if (task) void askDesktop(() => desktop.researchBrowser({ ...hiddenSurface, taskId, ownerEpoch: task.ownerEpoch }))
  }
}

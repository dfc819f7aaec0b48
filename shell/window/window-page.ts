import type { Protocol } from 'devtools-protocol'
import { Emitter } from '../../lib/pure/emitter.ts'
import { Timers } from '../../lib/waiting/timers.ts'
import type { Browser } from '../chromium/chromium.ts'
import { pathsOfFiles } from '../chromium/file-paths.ts'
import { OwnWorld } from '../chromium/own-world.ts'
import type { Session } from '../chromium/session.ts'
import { resume } from '../chromium/targets.ts'
import helperScript from '../in-page/window/window-helper.ts?script'
import type { Point } from '../interface/geometry.ts'
import type { OperatingSystem } from '../systems/operating-system.ts'
import { filesKey } from '../wire/link.ts'
import type { PageLook, WindowHelper, WindowReport } from '../wire/window-helper.ts'
import { Frame } from './frame.ts'

/** A look wakes three processes: more of them would be the larger part of what an idle application uses. */
const lookEveryMs = 5000
const unresponsiveAfterLooks = 2

export interface PageQuestion {
  type: 'alert' | 'confirm' | 'reload'
  message: string
  /** Aborted when the page no longer waits. */
  signal?: AbortSignal
}

type Road = 'pipe' | 'socket'

interface WindowPageEvents {
  seen: [look: PageLook]
  navigated: [url: string]
  'dom-ready': []
  'load-failed': []
  'link-menu': [link: { url: string } & Point]
  /** The window has stayed: closing it is left to the listener. */
  'close-requested': []
  'quit-key': []
  unresponsive: []
  crashed: []
}

interface WindowPageDependencies {
  browser: Browser
  session: Session
  system: OperatingSystem
  preload: string
  ask(question: PageQuestion): Promise<boolean>
}

/** The main window's target in one run of Chromium. */
export class WindowPage {
  readonly events = new Emitter<WindowPageEvents>()
  readonly browser: Browser
  readonly session: Session
  readonly frame: Frame
  readonly helper: OwnWorld<WindowHelper, WindowReport>
  private readonly timers = new Timers()
  private leaving: 'reloading' | 'reloading-by-menu' | 'unasked' | undefined
  private readonly readyOn = new Set<Road>()
  private missedLooks = 0
  private asking = false
  private reloadQuestion: AbortController | undefined
  private pretending = false

  /** Prepares a window that still waits, and lets it load. */
  constructor(private readonly dependencies: WindowPageDependencies) {
    const { browser, session, system, preload } = dependencies
    this.browser = browser
    this.session = session
    for (const method of ['Page.enable', 'Runtime.enable', 'Inspector.enable'] as const) session.post(method)
    this.helper = new OwnWorld(session, helperScript)
    session.post('Page.addScriptToEvaluateOnNewDocument', { source: preload })
    resume(session)
    this.frame = new Frame(browser, session, system)

    this.helper.events.on('report', report => this.hear(report))
    session.events.on('Page.javascriptDialogOpening', dialog => void this.answerDialog(dialog))
    session.events.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId === session.targetId && navigationType.startsWith('reload')) this.leaving ??= 'reloading-by-menu'
    })
    session.events.on('Page.frameNavigated', ({ frame }) => this.navigated(frame))
    // Besides proving that the page lives, a look makes it count as touched: only then may it refuse to close.
    this.helper.events.on('ready', () => this.look())
    this.helper.events.on('ready', () => this.hearReady('pipe'))
    session.events.on('Inspector.targetCrashed', () => {
      this.readyOn.clear()
      this.reloadQuestion?.abort()
      this.events.emit('crashed')
    })
    session.events.on('ended', () => {
      this.reloadQuestion?.abort()
      this.timers.close()
    })
    this.timers.every(lookEveryMs, () => this.watch())
  }

  /** Either road may overtake the other, so a document counts as ready only when both have said so. */
  hearReady(road: Road): void {
    if (this.readyOn.add(road).size < 2) return
    this.readyOn.clear()
    this.events.emit('dom-ready')
  }

  /** Also revives a crashed page. */
  reload(): void {
    this.leaving = 'unasked'
    this.session.post('Page.reload')
  }

  close(): void {
    this.leaving = 'unasked'
    this.browser.targets.close(this.session)
  }

  /** The page believes meanwhile that it has the focus. The application isn't told so. */
  async pretendingFocus<T>(work: () => Promise<T>): Promise<T> {
    this.pretending = true
    try {
      await this.session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
      return await work()
    } finally {
      this.session.post('Emulation.setFocusEmulationEnabled', { enabled: false })
      this.pretending = false
      this.look()
    }
  }

  async pathsOfCall(callId: number): Promise<string[]> {
    const global = `window[${JSON.stringify(filesKey(callId))}]`
    const take = `[${global}, delete ${global}][0]`
    const { objectId } = await this.session.evaluate(take, { returnByValue: false, awaitPromise: false })
    return objectId ? pathsOfFiles(this.session, objectId) : []
  }

  private hear(report: WindowReport): void {
    if (report.kind === 'changed') this.look()
    if (report.kind === 'reloading') this.leaving ??= 'reloading'
    if (report.kind === 'quit-key') this.events.emit('quit-key')
    if (report.kind === 'link-menu') this.events.emit('link-menu', { url: report.url, x: report.x, y: report.y })
  }

  private navigated({ parentId, url, unreachableUrl }: Protocol.Page.Frame): void {
    if (parentId) return
    this.leaving = undefined
    this.reloadQuestion?.abort()
    this.readyOn.delete('pipe')
    this.events.emit('navigated', url)
    if (unreachableUrl) this.events.emit('load-failed')
  }

  private watch(): void {
    if (this.asking) return
    if (this.missedLooks === 0) this.look()
    if (++this.missedLooks === unresponsiveAfterLooks + 1) this.events.emit('unresponsive')
  }

  look(): void {
    if (this.pretending) return
    this.helper
      .call('look')
      .then(look => this.events.emit('seen', look))
      // The document is being replaced, and the next one will be looked at.
      .catch(() => {})
      .finally(() => {
        this.missedLooks = 0
      })
  }

  /**
   * The page is frozen until its dialog is answered, and Chromium shows a box of its own meanwhile. So a request to
   * leave is refused first and weighed afterwards.
   */
  private async answerDialog({ type, message }: Protocol.Page.JavascriptDialogOpeningEvent): Promise<void> {
    const answer = (accept: boolean) => this.session.post('Page.handleJavaScriptDialog', { accept })
    if (type === 'prompt') return answer(false)
    if (type !== 'beforeunload') return answer(await this.ask({ type, message }))
    if (this.leaving === 'unasked') return answer(true)
    answer(false)
    const reason = this.leaving
    this.leaving = undefined
    if (reason === 'reloading') return this.askToReload(message)
    // Chromium's menu doesn't tell the page why it is to go. By itself it objects only if it has unsaved work.
    if (reason === 'reloading-by-menu') this.session.post('Runtime.evaluate', { expression: 'location.reload()' })
    else this.events.emit('close-requested')
  }

  private async askToReload(message: string): Promise<void> {
    if (this.reloadQuestion) return
    const question = new AbortController()
    this.reloadQuestion = question
    const agreed = await this.dependencies.ask({ type: 'reload', message, signal: question.signal }).catch(() => false)
    this.reloadQuestion = undefined
    if (agreed && !question.signal.aborted) this.reload()
  }

  async ask(question: PageQuestion): Promise<boolean> {
    this.asking = true
    const agreed = await this.dependencies.ask(question).catch(() => false)
    this.asking = false
    return agreed
  }
}

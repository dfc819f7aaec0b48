import type { PushChannel, PushValues } from '../../../common/bridge/index.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { within } from '../../../lib/waiting/within.ts'
import type { MainWindow, Messages, Sender } from '../../../shell/index.ts'
import type { Push } from '../bridge/channel-types.ts'
import { rendererUrl } from './app-address.ts'
import { appShellDrawn } from './app-shell-drawn.ts'

const handshakeLimitMs = 15_000

interface PageEvents {
  /** The document that was asked something is gone, by a reload or for good. */
  'page-left': []
  /** Whatever was kept for these contents can go. */
  'page-destroyed': [pageId: number]
  unresponsive: []
}

/** The place of the main window. Services are made long before the window, so they are given this instead. */
export class WindowSlot {
  readonly events = new Emitter<PageEvents>()
  private window: MainWindow | undefined
  private drawn = Promise.resolve(false)
  private pageUp = false

  constructor(private readonly messages: Messages) {}

  /** The window, from its creation until it closes. */
  get current(): MainWindow | undefined {
    return this.window?.isDestroyed() ? undefined : this.window
  }

  /** False for a page that is loading, never came up or has crashed: it would answer no question. */
  get isPageUp(): boolean {
    return this.pageUp
  }

  hold(window: MainWindow): void {
    this.window = window
    window.events.on('dom-ready', () => void this.greet(window))
    window.events.on('navigation', () => this.leavePage())
    window.events.on('unresponsive', () => this.events.emit('unresponsive'))
    window.events.on('page-destroyed', pageId => {
      this.leavePage()
      this.events.emit('page-destroyed', pageId)
    })
  }

  /** Whether the loaded document has drawn the application in time. */
  async windowHandshake(): Promise<boolean> {
    return (await within(handshakeLimitMs, this.drawn)) ?? false
  }

  isMainPage({ pageId, isMainFrame, url }: Sender): boolean {
    return pageId === this.current?.pageId && isMainFrame && url === rendererUrl
  }

  readonly push: Push = <Channel extends PushChannel>(channel: Channel, ...values: PushValues<Channel>) => {
    const window = this.current
    if (window) this.messages.push(window.pageId, channel, ...values)
  }

  private async greet(window: MainWindow): Promise<void> {
    const drawn = appShellDrawn(window)
    this.drawn = drawn
    const isUp = await drawn
    if (this.drawn === drawn) this.pageUp = isUp
  }

  private leavePage(): void {
    this.pageUp = false
    this.drawn = Promise.resolve(false)
    this.events.emit('page-left')
  }
}

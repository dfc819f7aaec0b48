import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { Emitter } from '../../lib/pure/emitter.ts'
import type { Session } from '../chromium/session.ts'
import type { GuestDebugger, GuestDebuggerEvents } from '../interface/guests.ts'
import { MouseRouter } from './mouse-router.ts'

const keyInput = ['Input.dispatchKeyEvent', 'Input.insertText', 'Input.imeSetComposition']
const pointerInputWithoutFocus = ['mouseMoved', 'mouseWheel']

type Params = Record<string, unknown>

/** What a debugger's commands mean for a guest, where that differs from a page in a tab. */
interface ChromiumDebuggerDependencies {
  reload(): void
  close(): void
  /** Throws for an address that a guest may not be sent to. */
  addressForChromium(url: string): string
  /** Throws while no picture can be had. */
  checkIsDrawn(): void
  captureClip(clip: Protocol.Page.Viewport, request: Protocol.Page.CaptureScreenshotRequest): Promise<unknown>
  lendFocus<T>(send: (hasFocus: boolean) => Promise<T>, pressedKey?: string): Promise<T>
  inTurn<T>(send: () => Promise<T>): Promise<T>
  release(): void
}

const isFrameOfOtherSite = ({ target }: Session) => target?.type === 'iframe'

export class ChromiumDebugger implements GuestDebugger {
  readonly events = new Emitter<GuestDebuggerEvents>()
  private readonly sessions = new Map<string | undefined, Session>()
  private readonly mouse = new MouseRouter(() => [...this.sessions.values()].filter(isFrameOfOtherSite))

  constructor(
    session: Session,
    private readonly dependencies: ChromiumDebuggerDependencies,
  ) {
    this.follow(session, undefined)
    session.events.on('ended', () => this.detach())
  }

  /**
   * The pipe is read in chunks, and the events of a chunk would overtake its answers. So each message takes one
   * microtask and then a turn of the event loop to itself, here and in `follow`.
   */
  send(method: string, params: Params = {}, sessionId?: string): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.dispatch(method, params, sessionId).then(
        result => setImmediate(resolve, result),
        error => setImmediate(reject, error),
      )
    })
  }

  detach(): void {
    const root = this.sessions.get(undefined)
    if (!root) return
    this.sessions.clear()
    this.dependencies.release()
    // Rejects the open calls now, and not when a page that hangs gets round to it.
    root.end()
    this.events.emit('detached')
  }

  private follow(session: Session, sessionId: string | undefined): void {
    this.sessions.set(sessionId, session)
    session.events.on('attached', child => {
      this.follow(child, child.id)
      child.events.on('ended', () => this.sessions.delete(child.id))
    })
    session.events.on('message', (method, params) => {
      queueMicrotask(async () => {
        await nextTurn()
        if (this.sessions.size > 0) this.events.emit('message', method, params, sessionId)
      })
    })
  }

  private dispatch(method: string, params: Params, sessionId: string | undefined): Promise<unknown> {
    const session = this.sessions.get(sessionId)
    if (!session) throw new Error(`${method}: the debugger isn't attached there`)
    const send = (sent = params) => session.send(method as 'Runtime.evaluate', sent as never)

    // Chromium would reload the window; and a guest that it closes would count as lost.
    if (method === 'Page.reload') return Promise.resolve(this.dependencies.reload()).then(() => ({}))
    if (method === 'Page.close') return Promise.resolve(this.dependencies.close()).then(() => ({}))
    if (method === 'Page.navigate')
      return send({ ...params, url: this.dependencies.addressForChromium(String(params.url)) })
    // Chromium would bring a minimised window back onto the screen.
    if (method === 'Page.bringToFront') return Promise.resolve({})
    if (method === 'Page.captureScreenshot') return this.capture(params, send)
    if (method === 'Input.dispatchMouseEvent') {
      return this.sendInput(method, params, () => this.mouse.send(session, params as never))
    }
    if (!method.startsWith('Input.')) return send()
    return this.sendInput(method, params, send)
  }

  private capture(request: Protocol.Page.CaptureScreenshotRequest, send: () => Promise<unknown>): Promise<unknown> {
    this.dependencies.checkIsDrawn()
    return request.clip ? this.dependencies.captureClip(request.clip, request) : send()
  }

  /** Also what needs no focus waits its turn, so that the pointer doesn't move on before its click has landed. */
  private sendInput(method: string, { type, key }: Params, send: () => Promise<unknown>): Promise<unknown> {
    if (pointerInputWithoutFocus.includes(String(type))) return this.dependencies.inTurn(send)
    const pressedKey = type === 'keyDown' || type === 'rawKeyDown' ? String(key ?? '') : undefined
    return this.dependencies.lendFocus(async hasFocus => {
      if (!hasFocus && keyInput.includes(method)) throw new Error(`${method}: the guest can't get the focus now`)
      return send()
    }, pressedKey)
  }
}

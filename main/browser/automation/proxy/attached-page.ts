import { randomUUID } from 'node:crypto'
import type { Unsubscribe } from '../../../../lib/pure/emitter.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import type { Guest, GuestDebugger } from '../../../../shell/index.ts'

export type Params = Record<string, unknown>

const closedDomains = /^(Target|Browser|Storage|SystemInfo|Tethering)\./
const shownChildTypes = ['iframe', 'worker']
const interceptFileChooser = 'Page.setInterceptFileChooserDialog'

/** The page's own session, or that of one of its frames or workers. */
interface Binding {
  targetId: string
  /** The debugger's name for it. The page's own has none. */
  nativeId?: string
  /** The session on which it was announced. */
  parentId?: string
  wantsFileChoosers?: boolean
}

interface AttachedPageDependencies {
  contextId: string
  send(message: object): void
  /** The page's target info. */
  describe(): object
  isCallRunning(): boolean
  detached(): void
}

/** One page's debugger, as a client gets it: under session ids of our own, and without a way to anything else. */
export class AttachedPage {
  readonly sessionId: string = randomUUID()
  private readonly bindings = new Map<string, Binding>()
  private readonly subscriptions: Unsubscribe[]

  static async attach(guest: Guest, dependencies: AttachedPageDependencies): Promise<AttachedPage> {
    const pageDebugger = await guest.attachDebugger()
    try {
      const [info] = await Promise.all([
        pageDebugger.send('Target.getTargetInfo'),
        pageDebugger.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
      ])
      return new AttachedPage(pageDebugger, String(fieldsOf(fieldsOf(info).targetInfo).targetId), dependencies)
    } catch (error) {
      pageDebugger.detach()
      throw error
    }
  }

  private constructor(
    private readonly pageDebugger: GuestDebugger,
    readonly targetId: string,
    private readonly dependencies: AttachedPageDependencies,
  ) {
    this.bindings.set(this.sessionId, { targetId })
    this.subscriptions = [
      pageDebugger.events.on('message', (method, params, nativeId) => this.passOn(method, fieldsOf(params), nativeId)),
      pageDebugger.events.on('detached', dependencies.detached),
    ]
  }

  hasSession(sessionId: string): boolean {
    return this.bindings.has(sessionId)
  }

  /** Throws for what the client may not ask. */
  command(sessionId: string, method: string, params: Params): unknown {
    const binding = this.bindings.get(sessionId)
    if (!binding || 'browserContextId' in params) throw new Error('Not this page')
    if (method === 'Target.getTargetInfo' && (params.targetId ?? binding.targetId) === binding.targetId) {
      return { targetInfo: this.dependencies.describe() }
    }
    if ('targetId' in params) throw new Error('Not this page')
    if (method === 'Target.detachFromTarget') {
      const child = this.bindings.get(String(params.sessionId))
      if (child?.parentId !== sessionId) throw new Error('No child of this session')
      return this.pageDebugger.send(method, { sessionId: child.nativeId }, binding.nativeId)
    }
    if (method === interceptFileChooser) {
      binding.wantsFileChoosers = params.enabled === true
      return this.applyInterception(binding)
    }
    const isFlatAutoAttach = method === 'Target.setAutoAttach' && params.flatten === true
    if (closedDomains.test(method) && !isFlatAutoAttach) throw new Error('Beyond the page')
    return this.pageDebugger.send(method, params, binding.nativeId)
  }

  /** Between the agent's calls a file field is the user's, and must open their dialog. */
  followCalls(): void {
    for (const binding of this.bindings.values()) {
      // It fails only for a frame that has gone, with its file fields.
      if (binding.wantsFileChoosers) this.applyInterception(binding).catch(() => {})
    }
  }

  detach(): void {
    for (const unsubscribe of this.subscriptions) unsubscribe()
    this.bindings.clear()
    this.pageDebugger.detach()
  }

  private applyInterception({ wantsFileChoosers, nativeId }: Binding): Promise<unknown> {
    const enabled = wantsFileChoosers && this.dependencies.isCallRunning()
    return this.pageDebugger.send(interceptFileChooser, { enabled }, nativeId)
  }

  private passOn(method: string, params: Params, nativeId: string | undefined): void {
    const sessionId = this.findSession(nativeId)
    if (!sessionId) return
    const send = (sent: Params | undefined) => sent && this.dependencies.send({ method, params: sent, sessionId })
    if (method === 'Target.attachedToTarget') send(this.bindChild(params, sessionId, nativeId))
    else if (method === 'Target.detachedFromTarget') send(this.unbindChild(params))
    else if (!method.startsWith('Target.')) send(params)
  }

  /** Returns the event as the client gets it, or nothing for a child that it may not see. */
  private bindChild(event: Params, parentId: string, nativeParentId: string | undefined): Params | undefined {
    const info = fieldsOf(event.targetInfo)
    const nativeId = String(event.sessionId)
    if (!shownChildTypes.includes(String(info.type))) {
      // It fails only for a child that has gone by itself.
      this.pageDebugger.send('Target.detachFromTarget', { sessionId: nativeId }, nativeParentId).catch(() => {})
      return undefined
    }
    const sessionId = randomUUID()
    this.bindings.set(sessionId, { targetId: String(info.targetId), nativeId, parentId })
    return { ...event, sessionId, targetInfo: { ...info, browserContextId: this.dependencies.contextId } }
  }

  private unbindChild(event: Params): Params | undefined {
    const sessionId = this.findSession(String(event.sessionId))
    if (!sessionId) return undefined
    this.bindings.delete(sessionId)
    return { ...event, sessionId }
  }

  private findSession(nativeId: string | undefined): string | undefined {
    for (const [sessionId, binding] of this.bindings) {
      if (binding.nativeId === nativeId) return sessionId
    }
    return undefined
  }
}

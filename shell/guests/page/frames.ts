/*
 * Starting from the guest's root session, attaches to child targets recursively and injects
 * scripts into those that hold documents. Contexts that Chromium announces under the shell's world
 * name fill a map by frame id, which later calls into the documents go through. Reports come back
 * through a binding and leave as events. Listeners must be in place before the start, since the
 * root is announced synchronously.
 */
import { Emitter } from '../../../lib/pure/emitter.ts'
import { binding, worldName } from '../../chromium/own-world.ts'
import type { Session } from '../../chromium/session.ts'
import { resume } from '../../chromium/targets.ts'
import helperScript from '../../in-page/guests/guest-helper.ts?script'
import type { PartitionOptions } from '../../interface/partitions.ts'
import type { GuestHelper, GuestReport } from '../../wire/guest-helper.ts'

/** The shell's script in one document. */
export interface Helper {
  call<Name extends keyof GuestHelper>(
    name: Name,
    ...args: Parameters<GuestHelper[Name]>
  ): Promise<ReturnType<GuestHelper[Name]>>
}

interface FramesEvents {
  /** The guest's own target, a frame of another site or a worker. It hasn't run yet. */
  target: [session: Session]
  report: [report: GuestReport, isMainFrame: boolean]
}

/** Follows a guest into all its frames and workers, and lays the scripts into each document. */
export class Frames {
  readonly events = new Emitter<FramesEvents>()
  readonly mainId: string
  private readonly sessions = new Set<Session>()
  /** By frame id. */
  private readonly worlds = new Map<string, { session: Session; contextId: number }>()

  constructor(
    private readonly root: Session,
    private readonly options: PartitionOptions,
  ) {
    // A page's target id is also the id of its main frame, so it works as a key among the worlds.
    this.mainId = root.target?.targetId ?? ''
  }

  /** Resolves when the scripts have run in the document that is there. */
  start(): Promise<unknown> {
    return this.follow(this.root)
  }

  /**
   * The main frame counts even before its world exists, another frame only while it has one.
   */
  has(frameId: string): boolean {
    return frameId === this.mainId || this.worlds.has(frameId)
  }

  resume(): void {
    for (const session of this.sessions) resume(session)
  }

  /** The main frame's first. */
  helpers(): Helper[] {
    // The set keeps the first place of a duplicate: main A with worlds B and A gives A, B. An id
    // without a world is dropped below.
    const ids = new Set([this.mainId, ...this.worlds.keys()])
    return [...ids].flatMap(id => {
      const world = this.worlds.get(id)
      if (!world) return []
      const { session, contextId } = world
      const call: Helper['call'] = async (name, ...args) =>
        (await session.evaluate(`script.${name}(...${JSON.stringify(args)})`, { contextId })).value
      return { call }
    })
  }

  private follow(session: Session): Promise<unknown> {
    this.events.emit('target', session)
    // Listens before auto-attach is asked for, or children that exist already could be missed.
    // Following a child sends its commands before it is resumed, so they come ahead of its first
    // script.
    session.events.on('attached', child => {
      // It fails when the frame or worker has gone again.
      this.follow(child).catch(() => {})
      resume(child)
    })
    const following = session.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    })
    // A worker has no document to lay scripts into, but may have children of its own.
    const hasDocuments = session === this.root || session.target?.type === 'iframe'
    return hasDocuments ? Promise.all([following, this.layScripts(session)]) : following
  }

  private layScripts(session: Session): Promise<unknown> {
    this.sessions.add(session)
    this.watchWorlds(session)
    session.events.on('ended', () => this.sessions.delete(session))
    session.events.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      // Looked up at each call, because every new document brings a new context. The session is
      // compared too, as context numbers can repeat between sessions.
      const isMainFrame = session === this.root && executionContextId === this.worlds.get(this.mainId)?.contextId
      if (name === binding) this.events.emit('report', JSON.parse(payload), isMainFrame)
    })
    session.post('Page.enable')
    session.post('Runtime.enable')
    session.post('Runtime.addBinding', { name: binding, executionContextName: worldName })
    const { preload, shortcuts = [], blanksDataFrames = false } = this.options
    // A pop-up hears these commands only once its first document is there.
    const runImmediately = true
    if (preload) {
      session.post('Page.addScriptToEvaluateOnNewDocument', { source: `(() => {\n${preload}\n})()`, runImmediately })
    }
    // The arguments travel as JSON within the source: with neither option set, it ends in
    // script.start(...[[],false]).
    const source = `${helperScript}\nscript.start(...${JSON.stringify([shortcuts, blanksDataFrames])})`
    return session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName, runImmediately })
  }

  private watchWorlds(session: Session): void {
    // Without an id, it forgets all worlds of this session and leaves those of others.
    const forget = (contextId?: number) => {
      for (const [frameId, world] of this.worlds) {
        if (world.session === session && world.contextId === (contextId ?? world.contextId)) this.worlds.delete(frameId)
      }
    }
    session.events.on('Runtime.executionContextCreated', ({ context: { id, name, auxData } }) => {
      if (name === worldName) this.worlds.set(auxData.frameId, { session, contextId: id })
    })
    session.events.on('Runtime.executionContextDestroyed', ({ executionContextId }) => forget(executionContextId))
    session.events.on('Runtime.executionContextsCleared', () => forget())
    session.events.on('ended', () => forget())
  }
}

import type { Unsubscribe } from '../../lib/pure/emitter.ts'
import { SerialQueue } from '../../lib/pure/waiting/serial-queue.ts'
import type { Bounds } from '../interface/geometry.ts'
import type { Session } from './session.ts'

const windowTypes = ['page', 'app']

/** Returns whether it takes the target. If so, the target waits until the keeper calls `resume`. */
export type TargetKeeper = (session: Session) => boolean

/** Lets a new target's first document start. What was sent before, even unanswered, holds for that document. */
export function resume(session: Session): void {
  session.post('Runtime.runIfWaitingForDebugger')
}

/** Holds every new window, guest and worker of a browser before it runs, and decides whose it is. */
export class Targets {
  private readonly keepers = new Set<TargetKeeper>()
  private readonly openings = new SerialQueue()
  private readonly unclaimedPages = new Map<string, Session>()

  constructor(private readonly browser: Session) {
    browser.events.on('attached', (session, waiting) => {
      // A target that doesn't wait was attached on purpose, by somebody who knows it.
      if (waiting) this.assign(session)
    })
    browser.post('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
  }

  addKeeper(keeper: TargetKeeper): Unsubscribe {
    this.keepers.add(keeper)
    return () => void this.keepers.delete(keeper)
  }

  /** The window's first document waits for `resume`. */
  openWindow(url: string, { x, y, width, height }: Partial<Bounds>): Promise<Session> {
    return this.openings.run(async () => {
      const request = { url, newWindow: true, left: x, top: y, width, height }
      const { targetId } = await this.browser.send('Target.createTarget', request)
      const session = this.unclaimedPages.get(targetId)
      this.unclaimedPages.delete(targetId)
      // Nobody would hear of an end that has passed.
      if (!session || session.ended) throw new Error('The new window closed at once')
      return session
    })
  }

  /** A further session on a target. `detach` undoes all that was set through it. */
  async attach(targetId: string): Promise<Session> {
    const attached: Session[] = []
    const stopListening = this.browser.events.on('attached', session => attached.push(session))
    const { sessionId } = await this.browser
      .send('Target.attachToTarget', { targetId, flatten: true })
      .finally(stopListening)
    const session = attached.find(({ id }) => id === sessionId)
    if (!session) throw new Error('The target has gone')
    return session
  }

  async detach(session: Session): Promise<void> {
    await this.browser.send('Target.detachFromTarget', { sessionId: session.id })
  }

  /** Doesn't ask the page. */
  close(session: Session): void {
    this.browser.post('Target.closeTarget', { targetId: session.targetId })
  }

  private assign(session: Session): void {
    if ([...this.keepers].some(keeper => keeper(session))) return
    if (windowTypes.includes(session.target?.type ?? '')) void this.closeUnlessClaimed(session)
    else resume(session)
  }

  /** A window is attached before `Target.createTarget` names it. One that nobody asked for never gets to run. */
  private async closeUnlessClaimed(session: Session): Promise<void> {
    const { targetId } = session
    this.unclaimedPages.set(targetId, session)
    await this.openings.idle()
    if (this.unclaimedPages.delete(targetId)) this.close(session)
  }
}

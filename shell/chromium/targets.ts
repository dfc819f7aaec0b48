import type { Unsubscribe } from '../../lib/pure/emitter.ts'
import { SerialQueue } from '../../lib/pure/serial-queue.ts'
import type { Bounds } from '../interface/window.ts'
import type { Session } from './session.ts'

const WINDOW_TYPES = ['page', 'app']

/** Answers whether it takes the target. If so, the target waits until the keeper calls `resume`. */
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
      if (!session) throw new Error('The new window closed at once')
      return session
    })
  }

  /** Doesn't ask the page. */
  close(session: Session): void {
    if (session.target) this.browser.post('Target.closeTarget', { targetId: session.target.targetId })
  }

  private assign(session: Session): void {
    if ([...this.keepers].some(keeper => keeper(session))) return
    if (session.target && WINDOW_TYPES.includes(session.target.type))
      void this.closeUnlessClaimed(session.target.targetId, session)
    else resume(session)
  }

  /** A window is attached before `Target.createTarget` names it. One that nobody asked for never gets to run. */
  private async closeUnlessClaimed(targetId: string, session: Session): Promise<void> {
    this.unclaimedPages.set(targetId, session)
    await this.openings.idle()
    if (this.unclaimedPages.delete(targetId)) this.close(session)
  }
}

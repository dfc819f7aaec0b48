import { type Clock, systemClock } from '../../lib/pure/clock.ts'
import { Emitter } from '../../lib/pure/emitter.ts'
import { Timers } from '../../lib/waiting/timers.ts'
import type { PowerEvents } from '../interface/application.ts'
import type { PowerEvent } from '../systems/operating-system.ts'
import { isAllowed } from './preventable.ts'

const tickMs = 5000
/** A tick that comes this much too late has slept. */
const sleptAfterMs = 30_000

/** Tells what the system announces, and notices a sleep by the clock where it announces none. */
export class Power {
  readonly events = new Emitter<PowerEvents>()
  private readonly timers = new Timers()
  private lastTickAt: number
  private asleep = false
  private shuttingDown = false

  constructor(
    private readonly exit: () => void,
    private readonly clock: Clock = systemClock,
  ) {
    this.lastTickAt = clock.now()
    this.timers.every(tickMs, () => this.tick())
  }

  tell(event: PowerEvent): void {
    if (event === 'shutdown') {
      this.shutDown()
      return
    }
    if (event === 'suspend' || event === 'resume') {
      // The clock and the system may both notice the same waking.
      if (this.asleep === (event === 'suspend')) return
      this.asleep = event === 'suspend'
      this.lastTickAt = this.clock.now()
    }
    this.events.emit(event)
  }

  close(): void {
    this.timers.close()
  }

  /** One shutdown is often told several times: by the system, by a signal, and again by a parent that hands it on. */
  private shutDown(): void {
    if (this.shuttingDown) return
    this.shuttingDown = true
    if (isAllowed(event => this.events.emit('shutdown', event))) this.exit()
  }

  private tick(): void {
    const lateMs = this.clock.now() - this.lastTickAt - tickMs
    this.lastTickAt = this.clock.now()
    if (lateMs < sleptAfterMs) return
    this.tell('suspend')
    this.tell('resume')
  }
}

import { Emitter } from '../../../lib/pure/emitter.ts'
import { type ShutdownStep, shutdownOrder } from './shutdown-order.ts'

/** Stops the services in one fixed order, whatever order they were made in. It runs once in a process. */
export class OrderedShutdown {
  /** `begin` comes before the first step: whatever a step might wait for in vain gives up then. */
  readonly events = new Emitter<{ begin: [] }>()
  private readonly actions: { step: ShutdownStep; stop: () => unknown }[] = []
  private outcome: Promise<void> | undefined
  private running = false

  get isRunning(): boolean {
    return this.running
  }

  add(step: ShutdownStep, stop: () => unknown): void {
    this.actions.push({ step, stop })
  }

  /** A step that fails neither hides nor stops the others: all failures come together at the end. */
  shutdownServices(): Promise<void> {
    this.outcome ??= this.stopAll()
    return this.outcome
  }

  private async stopAll(): Promise<void> {
    this.events.emit('begin')
    this.running = true
    const failures: Error[] = []
    for (const step of shutdownOrder) {
      for (const { stop } of this.actions.filter(action => action.step === step)) {
        try {
          await stop()
        } catch (cause) {
          failures.push(new Error(step, { cause }))
        }
      }
    }
    this.running = false
    if (failures.length > 0) throw new AggregateError(failures, 'DESKTOP_SHUTDOWN_INCOMPLETE')
  }
}

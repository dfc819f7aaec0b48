import type { ComponentStatus } from '../../common/components/index.ts'
import { Emitter } from '../../lib/pure/emitter.ts'

/** One component's status. A change keeps the fields that it doesn't name. */
export class StatusBoard {
  readonly events = new Emitter<{ change: [ComponentStatus] }>()

  constructor(private status: ComponentStatus) {}

  get state(): ComponentStatus {
    return this.status
  }

  publish(change: Partial<ComponentStatus>): ComponentStatus {
    this.status = { ...this.status, ...change }
    this.events.emit('change', this.status)
    return this.status
  }
}

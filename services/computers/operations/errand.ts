import type { Operation, RelayedOperation } from '../../relay/host-operations.ts'
import type { Catalogue } from '../catalogue.ts'
import type { Consent } from '../offers.ts'
import type { Computer } from '../registry.ts'

/** What the rules of an operation may look at and do. Each is run again at every change, so all of it can be repeated. */
export interface Errand {
  computer: Computer
  now: number
  catalogue(): Catalogue
  /** Throws a refusal. */
  start(consent: Consent): void
  /**
   * Hands the operation to the computer, unless that was done before, and tells how it stands. It is `uncertain` also
   * while the computer that was carrying it out is off, and `rejected` if the computer is off before it is handed over.
   */
  send(operation: Operation): Pick<RelayedOperation, 'status' | 'result'>
}

export const notDispatched = 'CLOUD_CANCELLED_BEFORE_DISPATCH'
export const interrupted = 'CLOUD_EXECUTION_INTERRUPTED'

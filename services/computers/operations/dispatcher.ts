/*
 * Works out how far each open operation can get now, and writes that to the ledger if it has
 * changed. An operation acts through an errand, a set of functions bound to its computer that can
 * start it, read its catalogue or send to it. Sending also gathers the operations whose outcome is
 * unknown as doubts, which go back to the caller to be settled.
 */
import { isDeepStrictEqual } from 'node:util'
import type { Operation } from '../../relay/host-operations.ts'
import type { Relay } from '../../relay/relay.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import type { Attachments } from '../attachments.ts'
import { catalogueOf } from '../catalogue.ts'
import type { Power } from '../power.ts'
import { type Computer, isComingUp, isOff, type Registry } from '../registry.ts'
import { type Errand, interrupted, notDispatched } from './errand.ts'
import { type Entry, failedStatuses, type Ledger, type Progress } from './ledger.ts'
import { newProjectProgress } from './new-project.ts'
import { canBeSettled, type Doubt } from './settler.ts'
import { type SubmissionEntry, submissionProgress } from './submission.ts'

export interface DispatcherDependencies extends RecordDependencies {
  ledger: Ledger
  registry: Registry
  power: Power
  attachments: Attachments
  relay: Relay
}

/** Takes each open operation as far as its computer allows. */
export class Dispatcher {
  constructor(private readonly dependencies: DispatcherDependencies) {}

  /** Returns the uncertain operations about which a computer can be asked now. */
  advanceAll(): Doubt[] {
    const { database, ledger } = this.dependencies
    const doubts: Doubt[] = []
    // Each entry has its own transaction, so if one throws, the progress of those before it is
    // kept.
    for (const entry of ledger.listOpen()) database.transaction(() => this.advance(entry, doubts))
    return doubts
  }

  private advance(entry: Entry, doubts: Doubt[]): void {
    const { ledger, attachments } = this.dependencies
    const { status, result = {}, attempt = entry.attempt } = this.progressOf(entry, this.errandFor(entry, doubts))
    // Without this return, a submission that can't move would call advance without end, and the
    // other kinds would be written again at each look.
    if (status === entry.status && attempt === entry.attempt && isDeepStrictEqual(result, entry.result)) return
    const next = ledger.advance(entry, { status, result, attempt })
    // A submission goes on at once from its new entry until nothing changes, it fails or the
    // runtime accepts it. The other kinds take one step for each call of advanceAll.
    if (failedStatuses.includes(status)) attachments.release(entry.computerId, entry.id)
    else if (entry.kind === 'submission' && status !== 'accepted_by_runtime') this.advance(next, doubts)
  }

  private progressOf(entry: Entry, errand: Errand): Progress {
    const { computer } = errand
    switch (entry.kind) {
      case 'start':
        // Handing back the entry itself means no progress, since its status, result and attempt
        // then equal the old ones.
        if (isComingUp(computer)) return entry
        return computer.state === 'ready'
          ? { status: 'applied' }
          : { status: 'rejected', result: { code: interrupted } }
      case 'stop':
      case 'shutdown':
        return computer.state === 'stopping' ? entry : { status: 'applied' }
      case 'new-project':
        return newProjectProgress(entry as Entry<{ name: string }>, errand)
      case 'submission':
        return submissionProgress(entry as SubmissionEntry, errand)
      case 'workspace':
        return this.workspaceProgress(entry as Entry<Operation>, errand)
    }
  }

  /** Some kinds leave nothing to look for. The window lets the user confirm those. */
  private workspaceProgress({ body, computerId, id }: Entry<Operation>, errand: Errand): Progress {
    const isInDoubt = this.dependencies.relay.operations.find(computerId, id)?.status === 'uncertain'
    const progress = errand.send(body)
    return isInDoubt && !canBeSettled(body) ? { ...progress, status: 'left_uncertain' } : progress
  }

  private errandFor({ accountId, computerId, createdAt }: Entry, doubts: Doubt[]): Errand {
    const { registry, relay, power, now } = this.dependencies
    // Read again at each step, so that a submission which has just started its computer sees the
    // new state in the next one.
    const computer = registry.read(computerId)
    const noteDoubt = (operation: Operation) => doubts.push({ computerId, operation, since: createdAt })
    return {
      computer,
      now: now(),
      catalogue: () => catalogueOf(relay, computerId),
      start: consent => power.start(accountId, computerId, consent),
      send: operation => this.send(computer, operation, noteDoubt),
    }
  }

  private send(computer: Computer, given: Operation, noteDoubt: (operation: Operation) => void) {
    const { operations } = this.dependencies.relay
    const known = operations.find(computer.id, given.operation_id)
    // Refused only if the relay doesn't know it yet. A known one may already have begun, so it
    // keeps its own status and isn't queued twice.
    if (!known && (isOff(computer) || computer.state === 'stopping')) {
      return { status: 'rejected', result: { code: notDispatched } } as const
    }
    const { operation, status, result } = known ?? operations.enqueue(computer.id, given)
    if (status === 'uncertain' && computer.state === 'ready' && canBeSettled(operation)) noteDoubt(operation)
    // What was sent to a computer that is now off may or may not have been done, so it is reported
    // as uncertain.
    if (status === 'dispatched' && isOff(computer)) return { status: 'uncertain', result } as const
    // The computer's word for one that it was only asked about, and had never begun.
    return { status, result: result.code === 'PLAN_CANCELLED_BEFORE_DISPATCH' ? { code: interrupted } : result }
  }
}

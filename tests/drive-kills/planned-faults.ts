import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { cutAfter, dropRequest, type Fault, loseAnswer } from '../../services/faults/fault.ts'
import { FaultSwitches } from '../../services/faults/fault-switches.ts'
import type { ReceivedRequest } from '../../services/http/request.ts'

export const faultKinds = ['kill-application', 'kill-services', 'cut', 'lost-answer', 'expired-address'] as const
export type FaultKind = (typeof faultKinds)[number]

export interface FaultPlan {
  /** Each comes after so many writing requests since the one before. */
  faults: { kind: FaultKind; after: number }[]
  /** What a part of a large file counts for, so that its few requests get their share. */
  partWeight: number
}

const addressLifetimeMs = 15 * 60_000

/** Lets the faults strike by the upload's progress and not by the time, so that each hits on any machine. */
export class PlannedFaults extends FaultSwitches {
  private counted = 0

  constructor(
    private readonly plan: FaultPlan,
    /** Also stands for the request to kill. */
    private readonly report: (kind: FaultKind) => void,
  ) {
    super()
  }

  override take({ method, path, headers }: ReceivedRequest): Fault | undefined {
    const [next] = this.plan.faults
    const isPut = method === 'PUT'
    if (!next || method === 'GET' || !(isPut || path.includes('/drive/'))) return undefined
    this.counted += Number(headers['content-length']) > 2 ** 20 ? this.plan.partWeight : 1
    if (this.counted < next.after || (next.kind === 'expired-address' && !isPut)) return undefined
    this.counted = Math.max(0, this.counted - next.after)
    this.plan.faults.shift()
    if (next.kind.startsWith('kill')) return this.killingMidway(next.kind)
    this.report(next.kind)
    if (next.kind === 'lost-answer') return loseAnswer()
    if (next.kind === 'cut') return isPut ? dropRequest() : cutAfter(10)
    return async (work, _signal, clock) => {
      clock.advance(addressLifetimeMs + 1000)
      return { reply: await work() }
    }
  }

  /** The request is being served, and is never answered. */
  private killingMidway(kind: FaultKind): Fault {
    return async (work, signal, clock) => {
      const served = work().catch(() => {})
      await sleep(Math.random() * 10)
      this.report(kind)
      await Promise.all([served, signal.aborted || once(signal, 'abort')])
      return dropRequest()(work, signal, clock)
    }
  }
}

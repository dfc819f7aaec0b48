/*
 * Replays sequences of events, stops and history reads against the receipt functions, starting
 * from the blank receipt. Every operation is wrapped as a `Step` from receipt to receipt, so the
 * three sources can be interleaved in any order. The first table compares the state that results,
 * and the second adds one more step and demands the very same object back.
 */
import { expect, test } from 'vitest'
import type { FinalStatus } from '../../../common/conversation/index.ts'
import type { ExecutionReceipt } from '../../../common/workbench/index.ts'
import { applyCancelResult, type CancelResult, recordCancelRequest } from './cancel-requests.ts'
import { blankReceipt, type ExecutionEvent, reduceExecutionReceipt } from './execution-events.ts'
import { type LatestTurn, reconcileExecutionReceipt } from './reconcile-receipt.ts'

type Step = (receipt: ExecutionReceipt) => ExecutionReceipt

function event(happened: ExecutionEvent): Step {
  return receipt => reduceExecutionReceipt(receipt, happened)
}
function stopEnds(result: CancelResult): Step {
  return receipt => applyCancelResult(receipt, 'stop', result)
}
/**
 * Passing the receipt's own version makes the read count as current. Without a turn the history is
 * reported as empty.
 */
function reads(turn?: LatestTurn): Step {
  return receipt => reconcileExecutionReceipt(receipt, receipt.version, turn, !turn)
}
const sends = (requestId: string) => event({ kind: 'started', requestId })
const starts = (turnId: string, requestId?: string) => event({ kind: 'started', turnId, requestId })
const ends = (turnId: string, status: FinalStatus) => event({ kind: 'terminal', turnId, status })
const startFails = event({ kind: 'start-failed', requestId: 'r1' })
/**
 * The ids are taken from the receipt as it is at that step, so a stop after `sends` alone has a
 * request id but no turn id. The id `stop` is the one that `stopEnds` answers.
 */
const stops: Step = receipt =>
  recordCancelRequest(receipt, { id: 'stop', turnId: receipt.turnId, requestId: receipt.requestId, requestedAt: 1 })
const confirmed = stopEnds({ confirmed: true, status: 'interrupted' })
const running = [sends('r1'), starts('t1', 'r1')]
/**
 * Leaves r2 starting without a turn while t1 is still the last outcome, the state in which late
 * news of t1 could be mistaken for news of r2.
 */
const second = [...running, ends('t1', 'completed'), sends('r2')]
/**
 * The blank receipt is frozen, so a step that wrote to it instead of copying would throw.
 */
const after = (steps: Step[]) => steps.reduce((receipt, step) => step(receipt), blankReceipt)

// The expected text is phase, freshness and, if a stop is on record, its status. In the row that
// sends r1 again, the second `sends` drops the doubtful stop, so t1 runs without one although the
// request id is the same.
test.each<[string, Step[], string]>([
  ['a turn ends', [...running, ends('t1', 'failed')], 'failed confirmed'],
  ['a start fails', [sends('r1'), startFails], 'failed confirmed'],
  ['a failed start is answered after all', [sends('r1'), startFails, starts('t1', 'r1')], 'running confirmed'],
  ['a stop, then the end', [...running, stops, confirmed, ends('t1', 'interrupted')], 'cancelled confirmed confirmed'],
  [
    'the end, then the stop',
    [...running, stops, ends('t1', 'interrupted'), confirmed],
    'cancelled confirmed confirmed',
  ],
  ['the turn is faster', [...running, stops, ends('t1', 'completed'), confirmed], 'completed confirmed confirmed'],
  ['a stop during the start', [sends('r1'), stops, starts('t1', 'r1'), confirmed], 'cancelled confirmed confirmed'],
  [
    'a stop during the start after a failed one',
    [sends('r1'), startFails, sends('r2'), stops, confirmed],
    'cancelled confirmed confirmed',
  ],
  [
    'a message that is sent again after a stop in doubt',
    [sends('r1'), stops, stopEnds({ confirmed: false }), sends('r1'), starts('t1', 'r1')],
    'running confirmed',
  ],
  ['a stop fails', [...running, stops, stopEnds({ confirmed: false })], 'running uncertain uncertain'],
  ['the runtime is lost', [...running, stops, event({ kind: 'disconnected' })], 'running stale uncertain'],
  ['an empty history', [reads()], 'idle confirmed'],
  ['a history that still runs', [reads({ id: 't1', status: 'inProgress' })], 'running stale'],
  [
    'the history of an unanswered stop',
    [...running, stops, reads({ id: 't1', status: 'interrupted' })],
    'interrupted uncertain uncertain',
  ],
  [
    'the history of a confirmed stop',
    [...running, stops, confirmed, reads({ id: 't1', status: 'interrupted' })],
    'cancelled confirmed confirmed',
  ],
])('%s', (_, steps, expected) => {
  const { phase, freshness, cancelRequest } = after(steps)
  // A missing stop joins as an empty string and leaves a space at the end, which `trim` removes.
  expect([phase, freshness, cancelRequest?.status].join(' ').trim()).toBe(expected)
})

// The last row passes version 0, but `running` has already raised it to 2, so the read is ignored.
// The earlier stop's result finds no request to match, because sending r2 removed it.
test.each<[string, Step[], Step]>([
  ['a start told twice', running, starts('t1')],
  ['the start of another request', running, starts('t9', 'r9')],
  ['the late start of an ended turn', [...second, starts('t2', 'r2')], starts('t1')],
  ['the late end of an earlier turn', second, ends('t1', 'failed')],
  ['an end told twice', [...running, ends('t1', 'completed')], ends('t1', 'completed')],
  ['a failed start once there is a turn', running, startFails],
  ['the result of an earlier stop', [...running, stops, sends('r2')], confirmed],
  ['a history that lacks the starting turn', second, reads({ id: 't1', status: 'completed' })],
  ['an empty history after an outcome', [...running, ends('t1', 'completed')], reads()],
  ['a history read before a change', running, receipt => reconcileExecutionReceipt(receipt, 0, undefined, true)],
])('%s changes nothing', (_, steps, step) => {
  const receipt = after(steps)
  // `toBe` compares identity, so an equal copy with the same version would fail too.
  expect(step(receipt)).toBe(receipt)
})

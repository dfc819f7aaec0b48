/*
 * Drives `HitlBroker` under fake time against an in-memory record map, a mocked `persist` and a
 * list of the replies that left for the runtime. A test opens a question, acts as the user through
 * `act`, lets time pass, and then compares the record with the replies. An echo is a conversation
 * item built from the first reply and passed to `settleHitlRecords`, which settles the record
 * without going through the broker. The position of a `persist` override matters, because it
 * catches the next save and the steps differ in how many saves they make.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { anItem } from '../../../common/conversation/conversation.fixture.ts'
import type { HitlAction, HitlPolicy, HitlRecords } from '../../../common/questions/index.ts'
import { aQuestion } from '../../../common/questions/questions.fixture.ts'
import type { DynamicToolResult } from '../../../common/runtime/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { firstText } from '../tools/tool-result.ts'
import { HitlBroker, type HitlDiagnostic, type QuestionCall } from './hitl-broker.ts'
import { settleHitlRecords } from './settle-records.ts'

const key = 't1:call'
const decision = { purpose: 'decision', questions: [aQuestion()] }
const humanAction = { ...decision, purpose: 'human_action' }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function aBroker(policy: Partial<HitlPolicy> = {}) {
  const records: HitlRecords = {}
  const sent: DynamicToolResult[] = []
  const diagnostics: HitlDiagnostic[] = []
  const persist = vi.fn(async () => {})
  // No clock is passed, so the broker falls back to the system clock, which the fake timers
  // control.
  const broker = new HitlBroker({
    records: () => records,
    persist,
    changed: () => {},
    // Questions are timed at 60 seconds unless a test overrides the policy.
    policy: async () => ({ hitlWaitMode: 'timed', hitlTimeoutSeconds: 60, ...policy }),
    diagnostic: diagnostic => diagnostics.push(diagnostic),
  })
  // Drops the leases and cancels the planned tick, so that no broker keeps working after its test.
  onTestFinished(() => broker.interrupt())
  const call = { key, turnId: 't1', callId: 'call', arguments: decision, isAsync: false, check: async () => {} }
  // Takes the reply from `sent[0]`, so a reply must have left before this is called. The item's id
  // is the record's key, which is how the echo finds its question.
  const echoed = (input: object) => {
    const detail = JSON.stringify({ input, result: firstText(sent[0]) })
    return [anItem({ id: key, type: 'hitl', detail })]
  }
  return {
    broker,
    records,
    persist,
    diagnostics,
    echoed,
    // Flattens each tool result into its success flag and the fields of its JSON text, so that a
    // test can compare both in one object.
    replies: () => sent.map(result => ({ success: result.success, ...JSON.parse(firstText(result) ?? '') })),
    open: (fields: Partial<QuestionCall> = {}) =>
      broker.open({ ...call, reply: result => sent.push(result), ...fields }),
    act: (operation: HitlAction['operation'], fields: Partial<HitlAction> = {}) =>
      broker.action({ key, operation, ...fields }),
    echo: (input: object = decision) => settleHitlRecords(echoed(input), () => records),
    // The heartbeat comes before each second, so its age stays near one second, well under the ten
    // after which a timed question turns manual.
    async watch(seconds: number) {
      for (let second = 0; second < seconds; second++) {
        broker.heartbeat()
        await vi.advanceTimersByTimeAsync(1000)
      }
    },
  }
}

test.each([
  ['答复格式无效。', ['长'.repeat(20_001)]],
  ['请回答全部问题。', [' ']],
])('the user is told "%s", and the question stays open', async (message, answers) => {
  const { open, act, replies, records } = aBroker()
  await open()
  const refusal = { code: 'INVALID_INPUT', message }
  await expect(act('submit', { answers, submissionId: 'one' })).rejects.toMatchObject(refusal)
  expect(replies()).toEqual([])
  // The question opened as `waiting_timed`. It is manual now because the lease takes it out of
  // timed handling before it checks the answers, so even a refused answer stops the default.
  expect(records[key]?.status).toBe('waiting_manual')
})

test('an answer is sent once, however often it is submitted, and the echo settles it', async () => {
  const { open, act, echo, replies, records, diagnostics } = aBroker()
  const submission = { answers: [' 中位数 '], submissionId: 'one' }
  await open()
  await act('submit', submission)

  // Repeating a submission is harmless and returns a code. A different one is an error, because
  // the first may already have reached the runtime.
  expect(await act('submit', submission)).toMatchObject({ code: 'HITL_SUBMISSION_PENDING' })
  await expect(act('submit', { answers: ['TPM'], submissionId: 'two' })).rejects.toThrow('不会重复发送')
  expect(echo()).toBe(true)
  expect(await act('submit', submission)).toMatchObject({ code: 'HITL_ALREADY_ACCEPTED' })
  await expect(act('submit', { ...submission, answers: ['TPM'] })).rejects.toThrow('答案不一致')

  expect(replies().map(reply => reply.answers)).toEqual([[{ questionId: 'method', answer: '中位数' }]])
  expect(records[key]).toMatchObject({ status: 'answered', answers: ['中位数'], resolutionSource: 'user' })
  // Opening a question reports nothing, so the first diagnostic belongs to the submission.
  expect(diagnostics[0]).toMatchObject({ before: 'waiting_timed', after: 'submitting', code: 'HITL_OK' })
  expect(JSON.stringify(diagnostics)).not.toContain(key)
  // One tick later the broker finds the record settled, drops its lease and, with no lease left,
  // plans no further tick.
  await vi.advanceTimersByTimeAsync(200)
  expect(vi.getTimerCount()).toBe(0)
})

test('a timed question that is watched takes its recommendation at the deadline, whatever the wall clock does', async () => {
  const { open, watch, replies } = aBroker()
  await open()
  // Moves the wall clock an hour past the deadline. The lease counts on the monotonic clock, so
  // this must not fire the default.
  vi.setSystemTime(Date.now() + 3_600_000)
  await watch(60)
  // At 60 000 ms the time is up but the 250 ms of grace are not, so nothing has left. The next
  // second covers them.
  expect(replies()).toEqual([])
  await watch(1)
  expect(replies()).toMatchObject([{ resolutionSource: 'timeout_recommended', answers: [{ optionId: 'tpm' }] }])
})

// Each case takes the question out of timed handling by another route. For the first, a heartbeat
// must be more than 10 000 ms old, so the tick at 10 000 still passes and the one at 10 200 hands
// over; 10 400 leaves a tick to spare.
test.each<[string, (setup: ReturnType<typeof aBroker>) => Promise<unknown>]>([
  ['nobody watches', () => vi.advanceTimersByTimeAsync(10_400)],
  ['the user types', ({ act }) => act('draft', { answers: [''] })],
  ['the broker is suspended', ({ broker }) => broker.suspend()],
  ['the runtime repeats the call', ({ open }) => open()],
])('no default is sent once %s', async (_, disturb) => {
  const setup = aBroker()
  await setup.open()
  await disturb(setup)
  // Watching again for longer than the whole timeout shows that returning heartbeats don't make
  // the question timed again.
  await setup.watch(70)
  expect(setup.replies()).toEqual([])
  expect(setup.records[key]).toMatchObject({ status: 'waiting_manual', interacted: true })
  expect(setup.records[key]?.deadline).toBeUndefined()
})

test('a touch while the default is being saved still stops it', async () => {
  const { open, act, watch, persist, replies, records } = aBroker()
  await open()
  const saved = deferred<void>()
  // Opening has already used its save, so this one holds up the save that the default makes before
  // it leaves.
  persist.mockReturnValueOnce(saved.promise)
  await watch(61)
  expect(records[key]?.status).toBe('submitting')

  // Not awaited yet: the tick holds the queue until the save ends, so waiting here would hang. The
  // touch itself lands at once, and the default sees it in its second check after the save.
  const touched = act('interact')
  saved.resolve()
  await touched
  expect(replies()).toEqual([])
  expect(records[key]?.submissionId).toBeUndefined()
})

// `submitting` means that the recommendation left during `open`, and `waiting_manual` that the
// user has to answer.
test.each<[string, Partial<QuestionCall>, string]>([
  ['a decision', {}, 'submitting'],
  ['a human action', { arguments: humanAction }, 'waiting_manual'],
  ['a secret', { arguments: { ...decision, questions: [aQuestion({ secret: true })] } }, 'waiting_manual'],
  ['short options', { isAsync: true, arguments: { questions: [{ title: '哪组？', options: ['A'] }] } }, 'submitting'],
  ['no options', { isAsync: true, arguments: { questions: [{ title: '哪组？' }] } }, 'waiting_manual'],
])('in a plan, a question with %s', async (_, call, status) => {
  const { open, records } = aBroker({ planAutoDefaults: true })
  await open(call)
  expect(records[key]?.status).toBe(status)
})

test('an answer that could not be saved is not sent, and can be submitted again', async () => {
  const { open, act, persist, replies, records } = aBroker()
  await open()
  // A submission saves twice, first the user's answers and then the record as `submitting`. The
  // first save passes and the second fails, just before the reply would have left.
  persist.mockResolvedValueOnce().mockRejectedValueOnce(new Error('disk full'))
  await expect(act('submit', { answers: ['TPM'] })).rejects.toThrow('disk full')
  expect(records[key]).toMatchObject({ status: 'waiting_manual', error: '答复未能保存，请重试。' })
  expect(replies()).toEqual([])

  await act('submit', { answers: ['TPM'] })
  expect(replies()).toHaveLength(1)
  expect(records[key]?.error).toBeUndefined()
})

// The interruption arrives during the second save, when the record already says `submitting` but
// no reply has gone out.
test.each([
  ['and the save succeeds', undefined],
  ['and the save fails', new Error('disk full')],
])('an answer that an interruption overtakes before it leaves is not in doubt, %s', async (_, failure) => {
  const { broker, open, act, persist, replies, records } = aBroker()
  await open()
  persist.mockResolvedValueOnce().mockImplementationOnce(async () => {
    broker.interrupt()
    if (failure) throw failure
  })
  // The submission resolves when the save succeeds and rejects when it fails. Both are fine here,
  // since the record is what counts.
  await act('submit', { answers: ['TPM'] }).catch(() => {})
  expect(replies()).toEqual([])
  expect(records[key]).toMatchObject({ status: 'interrupted', answers: ['TPM'] })
  // A submission id left behind would make the record look like an answer that may have arrived.
  expect(records[key]).not.toHaveProperty('submissionId')
})

test('an answer without an echo becomes uncertain, is never sent again, and a late echo settles it', async () => {
  const { broker, open, act, echo, watch, replies, records } = aBroker()
  await open()
  await act('submit', { answers: ['TPM'] })
  // The lease waits 10 000 ms for an echo, so the eleventh second makes the answer uncertain.
  await watch(11)
  expect(records[key]?.status).toBe('uncertain')

  broker.interrupt()
  await expect(act('submit', { answers: ['TPM'] })).rejects.toMatchObject({ code: 'HITL_DISCONNECTED' })
  // The same call can't reopen the question either, because a second answer could then follow the
  // first.
  await expect(open()).rejects.toThrow('HITL_SUBMISSION_PENDING')
  echo()
  expect(records[key]?.status).toBe('answered')
  expect(records[key]?.error).toBeUndefined()
  expect(replies()).toHaveLength(1)
})

test('an answer that was lost with its runtime leaves room for the next question', async () => {
  const { broker, open, act, records } = aBroker()
  await open()
  await act('submit', { answers: ['TPM'] })
  broker.interrupt()
  // The answer did leave, so after the interruption its record still counts as open and keeps
  // other questions out until the history settles it.
  await expect(open({ key: 't1:other' })).rejects.toThrow('HITL_ALREADY_PENDING')

  // The history shows the call as cut off, with its input but no result.
  const cutOff = anItem({ id: key, type: 'hitl', status: 'interrupted', detail: JSON.stringify({ input: decision }) })
  expect(settleHitlRecords([cutOff], () => records)).toBe(true)
  expect(settleHitlRecords([cutOff], () => records)).toBe(false)
  expect(records[key]?.status).toBe('interrupted')
  await open({ key: 't1:other' })
  expect(records['t1:other']?.status).toBe('waiting_timed')
})

test('one question is open at a time, and only the same call reopens an interrupted one', async () => {
  const { broker, open, records } = aBroker()
  await open()
  await expect(open({ key: 't1:other' })).rejects.toThrow('HITL_ALREADY_PENDING')
  broker.interrupt()
  expect(records[key]?.status).toBe('interrupted')
  // The key is the same but the input differs, so the stored record doesn't belong to this
  // question.
  await expect(open({ arguments: humanAction })).rejects.toThrow('HITL_REQUEST_CHANGED')
  await open()
  // Reopened, the question waits for the user although the policy is timed.
  expect(records[key]?.status).toBe('waiting_manual')
})

test('a human action can be ended, at the revision that the user saw', async () => {
  const { open, act, echo, replies, records } = aBroker()
  await open({ arguments: humanAction })
  // The record is still at revision 0, so an ending meant for revision 7 is refused before
  // anything changes.
  await expect(act('terminate', { submissionId: 'end', expectedRevision: 7 })).rejects.toThrow('提问已变化')
  await act('terminate', { submissionId: 'end', expectedRevision: 0 })
  expect(replies()).toMatchObject([{ success: false, cancelled: true }])
  expect(echo(humanAction)).toBe(true)
  // The second echo finds the record settled and reports no change.
  expect(echo(humanAction)).toBe(false)
  expect(records[key]?.status).toBe('cancelled')
})

test('an ending that an interruption overtakes leaves no question open', async () => {
  const { broker, open, act, persist, records } = aBroker()
  await open({ arguments: humanAction })
  // An ending saves once before its reply leaves, and the interruption arrives in that save. The
  // lease then refuses to send, and must not withdraw the ending again, which would reopen a
  // question without a lease.
  persist.mockImplementationOnce(async () => broker.interrupt())
  await expect(act('terminate', { submissionId: 'end', expectedRevision: 0 })).rejects.toThrow('提问已变化')
  expect(records[key]?.status).toBe('interrupted')
})

test('the history rebuilds a lost record, but the reply of another submission settles none', async () => {
  const { open, act, echoed, records } = aBroker()
  await open()
  await act('submit', { answers: ['FPKM'] })

  // Starts from an empty map, so everything in the rebuilt record comes from the conversation
  // item.
  const rebuilt: HitlRecords = {}
  settleHitlRecords(echoed(decision), () => rebuilt)
  expect(rebuilt[key]).toMatchObject({ status: 'answered', answers: ['FPKM'], turnId: 't1', callId: 'call' })

  // The echo still carries the first submission's id, so it no longer matches the record.
  Object.assign(records[key] ?? {}, { submissionId: 'another' })
  expect(settleHitlRecords(echoed(decision), () => records)).toBe(false)
})

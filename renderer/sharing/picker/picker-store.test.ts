/*
 * Exercises the picker store through its public methods and reads the results from its state, from
 * reviewChoices and from the drafts handed over. The helper aPicker builds a store with one
 * recipient already chosen, so that a test has to set up only the content it is about. The cases
 * cover range ticks, limits, partly chosen messages, the fields of the draft, inputs that change
 * while the picker is open, and submissions that are not confirmed.
 */
import { expect, test, vi } from 'vitest'
import { recipientKey, type ShareDraft, type ShareSource } from '../../../common/sharing/index.ts'
import { aCandidate, aSource } from '../sharing.fixture.ts'
import type { SharePickerProps } from './picker-state.ts'
import { PickerStore } from './picker-store.ts'
import { reviewChoices } from './review-choices.ts'

/**
 * One more than the 20 recipients that the limit test expects to fit.
 */
const friends = Array.from({ length: 21 }, (_, index) => ({ kind: 'friend', id: `f${index}`, name: '苏禾' }) as const)
const keys = friends.map(recipientKey)
const file = { id: 'p', revision: '1', kind: 'file', name: 'a.csv', bytes: 1 } as const
const permissions = { download: true, saveCopy: false, forward: true }

function aPicker(source: ShareSource, more: Partial<SharePickerProps> = {}) {
  const drafts: ShareDraft[] = []
  const onClose = vi.fn()
  // Returning the draft itself gives back its own id, which the store takes as confirmation.
  async function onEnqueue(draft: ShareDraft) {
    drafts.push(draft)
    return draft
  }
  const picker = new PickerStore({
    accountRevision: '1',
    source,
    recipients: friends,
    modes: [],
    onEnqueue,
    onClose,
    ...more,
  })
  picker.toggleRecipient(keys[0] ?? '')
  // Sorted because a changed entry moves to the end of the selection, and its place there is of no
  // interest to the tests.
  const chosenIds = () => picker.state.selection.map(({ id }) => id).sort()
  return { picker, drafts, onClose, chosenIds, review: () => reviewChoices(picker.state) }
}

test('a tick with Shift takes or drops the run from the last one, without what cannot be shared', () => {
  const first = aCandidate(0)
  const middle = aCandidate(3)
  const last = aCandidate(4)
  // The candidates are passed out of order on purpose: the run follows their order numbers, not
  // their place in this array.
  const { picker, chosenIds, review } = aPicker(
    aSource([last, first, aCandidate(1, { unavailable: '缺图' }), aCandidate(2, { parts: [] }), middle]),
  )
  picker.toggleCandidate(first)
  // The run goes from c0 to c4; c1 is unavailable and c2 has no parts, so c3 and c4 are added.
  picker.toggleCandidate(last, { range: true })
  expect(chosenIds()).toEqual(['c0', 'c3', 'c4'])
  // The last tick moved the anchor to c4. As c3 is already chosen, the run from c3 to c4 is
  // dropped and only c0 is left.
  picker.toggleCandidate(middle, { range: true })
  expect(chosenIds()).toEqual(['c0'])
  expect(review()).toMatchObject({ canSend: false, notice: '请先明确移除不可分享项' })
  picker.removeUnavailable()
  expect(review().canSend).toBe(true)
})

test('a choice beyond the limits changes nothing', () => {
  const candidates = Array.from({ length: 101 }, (_, order) => aCandidate(order))
  // This preselects c1 to c100, exactly 100 entries, so that adding c0 in whatever way would make
  // 101.
  const { picker, review } = aPicker(aSource(candidates), {
    initialSelectionIds: candidates.slice(1).map(({ id }) => id),
  })
  picker.toggleAll()
  picker.toggleCandidate(aCandidate(0))
  picker.togglePart(aCandidate(0), 'p')
  // One recipient is chosen already, so 19 of these 20 fit and the last is ignored.
  for (const key of keys.slice(1)) picker.toggleRecipient(key)
  expect(picker.state.selection.length).toBe(100)
  expect(review().notice).toBe('最多选择 100 条内容')
  expect(picker.state.recipientKeys).toEqual(keys.slice(0, 20))
})

test('only the ticked parts are in the draft', async () => {
  const mixed = aCandidate(0, { parts: [file, { ...file, id: 'q' }] })
  const { picker, drafts } = aPicker(aSource([mixed, aCandidate(1)]))
  picker.toggleAll()
  // Leaves q as the only part of the first message.
  picker.togglePart(mixed, 'p')
  // This takes away the only part of c1, so its whole entry goes and no empty one reaches the
  // draft.
  picker.togglePart(aCandidate(1), 'p')
  await picker.submit()
  expect(drafts[0]?.selection).toEqual([{ id: 'c0', revision: '1', parts: [{ id: 'q', revision: '1' }] }])
})

// The expected values are mode, duration and delivery. The last case asks for merged but is sent
// as individual, because the mode in the draft comes from the review and not straight from the
// options.
test.each([
  ['an answer', {}, aCandidate(0), 'merged', ['merged', '30d', undefined]],
  [
    'one file',
    { kind: 'local_files', singleFileAttachment: true },
    aCandidate(0, { parts: [file] }),
    'merged',
    ['merged', undefined, 'attachment'],
  ],
  [
    'messages one by one',
    { kind: 'collaboration_messages' },
    aCandidate(0),
    'individual',
    ['individual', undefined, undefined],
  ],
  [
    'a file message',
    { kind: 'collaboration_messages' },
    aCandidate(0, { parts: [file] }),
    'merged',
    ['individual', undefined, undefined],
  ],
] as const)('mode, duration and delivery of %s', async (_, source, candidate, mode, expected) => {
  const given = { modes: [mode], initialSelectionIds: ['c0'], permissionsAvailable: permissions }
  const { picker, drafts, onClose } = aPicker(aSource([candidate], source), given)
  await picker.submit()
  expect(drafts.map(draft => [draft.mode, draft.duration, draft.delivery, draft.permissions])).toEqual([
    [...expected, permissions],
  ])
  expect(onClose).toHaveBeenCalledOnce()
})

test.each<[Partial<SharePickerProps>, string]>([
  [{ attachmentAvailable: false }, '当前服务端尚未开启附件发送'],
  [{ unavailableReason: '未开启' }, '未开启'],
  [{ recipients: [] }, '所选接收方已不可用，请移除后重新选择'],
  [{ source: aSource([aCandidate(0, { parts: [file] })], { revision: '2' }) }, '来源已更新，请关闭并重新选择'],
])('nothing is sent when the inputs become %j', async (change, notice) => {
  const source = aSource([aCandidate(0, { parts: [file] })], { kind: 'local_files', singleFileAttachment: true })
  const { picker, drafts, review } = aPicker(source, { initialSelectionIds: ['c0'] })
  // The selection made from the first inputs is kept, so each change has to be caught by the
  // review. In the last case revision 2 meets a picker that opened on revision 1.
  picker.follow({ ...picker.state.inputs, ...change })
  await picker.submit()
  expect(review().notice).toEqual(notice)
  expect(drafts).toEqual([])
})

// Both a rejected promise and a foreign id leave it open whether the draft was stored.
test.each([
  ['fails', () => Promise.reject(new Error('断开'))],
  ['names another job', async () => ({ id: 'other' })],
])('a submission that %s is never repeated, and its draft stays as it was', async (_, enqueue) => {
  const onEnqueue = vi.fn(enqueue)
  const { picker, onClose, review, chosenIds } = aPicker(aSource([aCandidate(0)]), {
    initialSelectionIds: ['c0'],
    onEnqueue,
  })
  // The first call changes the phase before it waits for anything, so the second finds that
  // sending is no longer possible.
  await Promise.all([picker.submit(), picker.submit()])
  // Edits are ignored after the submission, which is why c0 is still chosen below.
  picker.toggleAll()
  await picker.submit()
  expect(onEnqueue.mock.calls.length).toBe(1)
  expect(onClose.mock.calls.length).toBe(0)
  expect(chosenIds()).toEqual(['c0'])
  expect(review().notice).toMatch(/^提交未确认/)
})

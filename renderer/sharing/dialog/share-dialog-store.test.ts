/*
 * Tests the share dialog's store and the rules that turn the service's capabilities into an offer.
 * The offer cases call one function directly. The others start a store against a faked desktop
 * bridge, let its first load settle, then read its state and the requests it sent.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { raiseWindowEvent, type ShareSubject } from '../../base/index.ts'
import { pass } from '../../base/page.fixture.ts'
import { aCandidate, aJob, aSharingPage, aSource } from '../sharing.fixture.ts'
import { ShareDialogStore } from './share-dialog-store.ts'
import { shareOfferOf } from './share-offer.ts'

const allOn = {
  schema_version: 'vrd.sharing-capabilities/v1',
  publication: true,
  direct_forward: true,
  direct_merged: true,
}

/**
 * Returns once the first load has had its turn, so a test that holds or fakes an answer to that
 * load must set it up before calling this.
 */
async function open(subject: ShareSubject) {
  const onClose = vi.fn()
  const dialog = new ShareDialogStore(subject, onClose)
  const end = dialog.start()
  onTestFinished(end)
  await pass()
  return { dialog, onClose, end }
}

// A wrong version, or a flag that is the string 'true', makes the offer unavailable but leaves
// both modes, since only `direct_merged` and the thread's prefix narrow them.
test.each([
  ['direct_thread_1', allOn, ['merged', 'individual'], true],
  ['group_1', allOn, ['individual'], true],
  ['direct_thread_1', { ...allOn, direct_merged: false }, ['individual'], true],
  ['direct_thread_1', { ...allOn, schema_version: 'v2' }, ['merged', 'individual'], false],
  ['direct_thread_1', { ...allOn, publication: 'true' }, ['merged', 'individual'], false],
  ['direct_thread_1', null, ['individual'], false],
])('what is offered for messages of %s under %j', (threadId, capabilities, modes, isOn) => {
  const source = aSource([aCandidate(0)], { kind: 'collaboration_messages' })
  const offer = shareOfferOf({ direct: { threadId, messageIds: ['c0'], mode: 'merged' } }, source, capabilities)
  expect(offer.modes).toEqual(modes)
  expect(!offer.unavailableReason).toEqual(isOn)
})

test('a change of account closes the dialog without an error, and calls off the reading of a folder', async () => {
  const { fake } = aSharingPage()
  const calls = fake.hold('vrd:share')
  const { dialog, onClose } = await open({ files: { projectId: 'p', path: '结果', hidden: false } })
  raiseWindowEvent('vrd:account-changed')
  // The reading fails after the abort, so its error must not reach the state of a dialog that has
  // closed.
  calls[0]?.reject(new DesktopError('SESSION_CHANGED', '账户已变化'))
  await pass()
  const [{ requestId } = {}] = fake.askedKind('vrd:share', 'file-source')
  expect(fake.askedKind('vrd:share', 'cancel-preparation')).toMatchObject([{ id: requestId }])
  expect(onClose.mock.calls.length).toBe(1)
  expect(dialog.state.error).toBe('')
})

test('a source that breaks its rules never reaches the picker', async () => {
  // The same candidate twice repeats an identity, which the store refuses before it prepares
  // anything.
  aSharingPage().fake.answerKinds('vrd:share', { source: () => ({ source: aSource([aCandidate(0), aCandidate(0)]) }) })
  const { dialog } = await open({ sessionId: 's' })
  expect(dialog.state.prepared).toBeUndefined()
  expect(dialog.state.error).toBe('来源条目身份或顺序无效')
})

test('the records need no source, take one action at a time, and stay when one fails', async () => {
  const { fake } = aSharingPage()
  const jobs = [aJob('1', { status: 'unknown' }, { status: 'paused' })]
  fake.answerKinds('vrd:share', {
    jobs: () => ({ jobs }),
    'enqueue-resume': () => Promise.reject(new DesktopError('SHARE_BUSY', '繁忙')),
  })
  const { dialog } = await open({ history: true })
  // Both calls start in the same turn. The first sets `busy` before it awaits anything, so the
  // second returns without a request, and because the first fails, the jobs aren't listed again.
  await Promise.all([dialog.act('enqueue-resume', '1'), dialog.act('cancel', '1')])
  expect(fake.asked('vrd:share').map(({ kind }) => kind)).toEqual(['jobs', 'enqueue-resume'])
  expect(dialog.state).toMatchObject({ jobs, busy: false, error: '繁忙' })
})

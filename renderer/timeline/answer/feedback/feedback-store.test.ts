/*
 * Runs the FeedbackStore against a fake desktop and checks the promises that are easy to break:
 * how many uploads run, which pictures are staged, when a submission keeps its id, and when a
 * draft may be written or the dialog closed. aDialog starts a store on a stored draft and returns
 * the fake, the held upload requests and the callbacks. A test then changes what the fake answers
 * and looks at what was asked of it.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DesktopError } from '../../../../common/errors/index.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { aPageOn, aReply, pass } from '../../../base/page.fixture.ts'
import { StandingDesktop } from '../../../shell/desktop.fixture.ts'
import { type AnswerFeedbackDraft, emptyFeedbackDraft, type FeedbackImage } from './feedback-draft.ts'
import { FeedbackStore, isLocked } from './feedback-store.ts'

/**
 * The code also serves as the message, so a test can compare state.error with the code.
 */
const refuse = (code: string) => () => Promise.reject(new DesktopError(code, code))
const aFile = (size = 1, type = 'image/png') => new File([new Uint8Array(size)], 'a.png', { type })

function anImage(id: string, more?: Partial<FeedbackImage>): FeedbackImage {
  return { id, name: id, type: 'image/png', fileRef: { __vrdFileRef: id }, thumbnail: '', ...more }
}

/**
 * By default the stored draft has a description and no pictures, which makes it complete and ready
 * to submit. 'unreadable' makes the read fail, so the store never becomes loaded.
 */
async function aDialog(stored: Partial<AnswerFeedbackDraft> | 'unreadable' = {}) {
  const fake = new StandingDesktop()
  aPageOn(fake)
  // Upload requests are held here until a test resolves them, which lets it see how many are under
  // way at once.
  const uploads = fake.hold('vrd:business-request')
  fake.answerKinds('vrd:business-draft', {
    read:
      stored === 'unreadable' ? refuse('DAMAGED') : () => ({ ...emptyFeedbackDraft, description: '不对', ...stored }),
    write: () => null,
    clear: () => null,
    'stage-file': () => ({ __vrdFileRef: 'r' }),
    'read-file': () => ({ name: 'a.png', type: 'image/png', bytes: new Uint8Array(1) }),
  })
  const onClose = vi.fn()
  const onSubmitted = vi.fn()
  const feedback = new FeedbackStore({
    sourceKey: 'k',
    revision: fake.snapshot.account.revision ?? 0,
    onClose,
    onSubmitted,
  })
  const end = feedback.start()
  onTestFinished(end)
  // The draft is read asynchronously after start, and the tests need that to be over before they
  // act.
  await pass()
  return { fake, feedback, uploads, onClose, onSubmitted, end }
}

test('two pictures upload at a time, a failure marks only its own, and closing calls off the rest', async () => {
  const { fake, feedback, uploads, end } = await aDialog({ images: ['a', 'b', 'c', 'd'].map(id => anImage(id)) })
  await vi.waitUntil(() => uploads.length === 2)
  // The refusal ends the upload of a and the next line ends that of b. Each frees a place, so c
  // and d start and the count of requests reaches four.
  uploads[0]?.resolve(aReply({ detail: { code: 'ATTACHMENT_STAGING_LIMIT' } }, { status: 409 }))
  uploads[1]?.resolve(aReply({ id: 'B', expires_at: '2099-01-01T00:00:00Z' }))
  await vi.waitUntil(() => uploads.length === 4)
  const outcomes = feedback.state.draft.images.map(image => image.error ?? image.attachmentId)
  // Picture a has its error and b its attachment. The other two are still under way, so they have
  // neither.
  expect(outcomes).toEqual(['待提交的图片较多，请先提交已有反馈。', 'B', undefined, undefined])
  end()
  // The two requests called off are those of c and d. The first two had already been answered.
  expect(fake.asked('vrd:cancel-business-request')).toHaveLength(2)
})

// Each row gives the chosen files, the width of the decoded picture, how many get staged and the
// error left at the end. In the second row the first file is exactly 10 MiB and is staged. The
// next is one byte too large and ends the loop, so the third is never tried.
test.each([
  [Array.from({ length: 8 }, () => aFile()), 8000, 6, '最多上传 6 张图片，本次可再添加 6 张。'],
  [[aFile(10 * MiB), aFile(10 * MiB + 1), aFile()], 1, 1, '请选择不超过 10 MiB 的 JPG、PNG 或 WebP 图片。'],
  [[aFile(1, 'image/gif')], 1, 0, '请选择不超过 10 MiB 的 JPG、PNG 或 WebP 图片。'],
  [[aFile()], 8001, 0, '图片尺寸过大，请缩小后再上传。'],
])('only pictures within the limits are staged: %#', async (files, width, staged, error) => {
  const { fake, feedback } = await aDialog()
  // With a height of 5000, a width of 8000 lands exactly on the pixel limit and 8001 goes just
  // over it.
  vi.stubGlobal('createImageBitmap', async () => ({ width, height: 5000, close() {} }))
  Object.assign(document, { createElement: () => ({ getContext: () => null, toDataURL: () => 'data:' }) })
  await feedback.addImages(files)
  expect(fake.askedKind('vrd:business-draft', 'stage-file').length).toEqual(staged)
  expect(feedback.state.error).toEqual(error)
})

// After a timeout a ticket may exist, so the operation stays in the draft and the second attempt
// reuses its id: two submits, one distinct id. ATTACHMENT_UNAVAILABLE means that no ticket was
// made, so the draft is unlocked and the second attempt gets a new id.
test.each([
  ['NETWORK_TIMEOUT', true, 1],
  ['ATTACHMENT_UNAVAILABLE', false, 2],
])('a submission refused with %s', async (code, staysLocked, operations) => {
  const { fake, feedback, onSubmitted } = await aDialog()
  fake.answerKinds('vrd:answer-feedback', { submit: refuse(code), operation: refuse('OPERATION_NOT_FOUND') })
  await feedback.submit()
  expect(feedback.state.error).toEqual(code)
  expect(isLocked(feedback.state)).toEqual(staysLocked)
  fake.answerKinds('vrd:answer-feedback', { submit: () => ({ receipt: { ticket_no: 'AF-1' } }) })
  await feedback.submit()
  const ids = fake.askedKind('vrd:answer-feedback', 'submit').map(({ operationId }) => operationId)
  expect(ids.length).toBe(2)
  expect(new Set(ids).size).toEqual(operations)
  expect(onSubmitted.mock.calls).toEqual([['AF-1']])
})

test('a submission that begins while the dialog is closing still tells its outcome', async () => {
  const { fake, feedback, onClose, onSubmitted } = await aDialog()
  fake.answerKinds('vrd:answer-feedback', { submit: () => ({ receipt: { ticket_no: 'AF-1' } }) })
  // requestClose is still waiting for its write when submit sets submitting. Once the write is
  // done, it sees that flag and leaves the dialog open.
  await Promise.all([feedback.requestClose(), feedback.submit()])
  expect(onClose.mock.calls).toEqual([])
  expect(onSubmitted.mock.calls).toEqual([['AF-1']])
})

test('nothing is sent with a picture that has expired', async () => {
  // The picture has an attachmentId, so the draft counts as complete and only the expiry can stop
  // it.
  const { fake, feedback } = await aDialog({ images: [anImage('a', { attachmentId: 'A', expiresAt: '2020-01-01' })] })
  await feedback.submit()
  expect(feedback.state.error).toBe('部分图片已过期，请移除后重新添加。')
  expect(fake.asked('vrd:answer-feedback')).toEqual([])
})

test('a draft that cannot be written is neither sent nor closed', async () => {
  const { fake, feedback, onClose } = await aDialog()
  // Both actions write the draft first. The rejected write ends submit before anything is sent,
  // and requestClose before onClose.
  fake.answerKinds('vrd:business-draft', { write: refuse('DISK_FULL') })
  await feedback.submit()
  await feedback.requestClose()
  expect(feedback.state.error).toBe('DISK_FULL')
  expect(fake.asked('vrd:answer-feedback')).toEqual([])
  expect(onClose.mock.calls).toEqual([])
})

test('a draft that cannot be read is never written over', async () => {
  const { fake, feedback, onClose } = await aDialog('unreadable')
  await feedback.requestClose()
  // An unread draft leaves loaded false, so closing skips the write and what is stored stays as it
  // was.
  expect(fake.askedKind('vrd:business-draft', 'write')).toEqual([])
  expect(onClose.mock.calls.length).toBe(1)
})

/*
 * Tests the reading of received shares, their images and files, and the saving of a copy, against
 * a faked desktop bridge. The stores are run as they are, with started beginning each one and
 * ending it with its test. Time moves on through pass, so expiry can be tested without waiting.
 * For the copy tests, aCopyOf plays the main process with one task that advances a step at each
 * resume.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { ShareCopyTask } from '../../../common/sharing/index.ts'
import { raiseWindowEvent, type Store } from '../../base/index.ts'
import { aReply, pass } from '../../base/page.fixture.ts'
import { aSharingPage, deliveryId } from '../sharing.fixture.ts'
import { readShareImage } from './read-share.ts'
import { SaveCopyStore } from './save-copy-store.ts'
import { ShareContentStore } from './share-content-store.ts'
import { SharedFilesStore } from './shared-files-store.ts'

const dayMs = 86_400_000
const record = { delivery_id: deliveryId, title: '结果', conversations: [], files: [], allow_download: false }
const refusal = (status: number, code: string) => aReply({ detail: { code, message: '稍后再试' } }, { status })

/**
 * The function that start returns ends the store, and is left to the end of the test. The pass
 * lets the first answers arrive before the caller looks.
 */
async function started<Started extends Store<object>>(store: Started): Promise<Started> {
  onTestFinished(store.start())
  await pass()
  return store
}

// Each row holds the reply, the sentence shown and whether a retry is offered. The last two are
// successful replies refused for their content: a foreign delivery id, and a date in the past.
test.each([
  [refusal(410, 'SHARE_REVOKED'), '分享已撤销', false],
  [refusal(410, 'SHARE_EXPIRED'), '分享已过期', false],
  [refusal(403, 'FORBIDDEN'), '分享已失效或无权查看', false],
  [refusal(503, 'BUSY'), '稍后再试', true],
  [aReply({ ...record, delivery_id: 'another' }), '分享内容格式不受支持', true],
  [aReply({ ...record, expires_at: '2020-01-01T00:00:00Z' }), '分享已过期', false],
])('a share that cannot be shown says why: %#', async (reply, message, retry) => {
  aSharingPage().fake.answer('vrd:business-request', () => reply)
  expect((await started(new ShareContentStore({ deliveryId }))).state).toEqual({ failure: { message, retry } })
})

test('an open share goes when it expires, also further away than one timer reaches', async () => {
  const { fake } = aSharingPage()
  // 30 days are 2,592,000,000 ms, while a timer takes at most 2,147,483,647, a little under 25
  // days. One timer alone would fire at the wrong time.
  const expires_at = new Date(Date.now() + 30 * dayMs).toISOString()
  fake.answer('vrd:business-request', () => aReply({ ...record, expires_at }))
  const share = await started(new ShareContentStore({ deliveryId }))
  // One millisecond before the end the share must still be there; the next one removes it.
  await pass(30 * dayMs - 1)
  expect(share.state.content).toBeDefined()
  await pass(1)
  expect(share.state).toEqual({ failure: { message: '分享已过期', retry: false } })
})

test.each([
  [{}, { size_bytes: 2 }, '分享图片校验失败'],
  [{}, { mime_type: 'image/gif' }, '分享图片校验失败'],
  [{}, { artifact_id: '../content' }, '分享图片引用无效'],
  [{ nestedPath: '0/..' }, {}, '内嵌记录引用无效'],
])('a picture at %j with the record %j is refused', async (place, change, sentence) => {
  aSharingPage().fake.answer('vrd:business-request', () => aReply('png', { contentType: 'image/png' }))
  // The faked image 'png' is 3 bytes long, so this record fits it; each case then spoils one
  // thing.
  const file = { artifact_id: `artifact_${'b'.repeat(32)}`, file_name: 'a.png', mime_type: 'image/png', size_bytes: 3 }
  const reading = readShareImage({ deliveryId, ...place }, { ...file, ...change }, new AbortController().signal)
  await expect(reading).rejects.toThrow(sentence)
})

test('one file is fetched at a time, and one for the account before is dropped', async () => {
  const calls = aSharingPage().fake.hold('vrd:share')
  const files = await started(new SharedFilesStore({ deliveryId }))
  void files.download('a')
  // Asked for while the first call is still open, so it must not lead to a second one.
  void files.preview('b')
  await pass()
  raiseWindowEvent('vrd:account-changed')
  calls[0]?.resolve({ saved: true })
  await pass()
  expect(calls.length).toBe(1)
  expect(files.state.saved).toBe(false)
})

/** `onStep` may change the task as the main process would. */
async function aCopyOf(total: number, onStep?: (task: ShareCopyTask, store: SaveCopyStore) => void) {
  const { fake } = aSharingPage()
  const task: ShareCopyTask = { id: '', deliveryId, title: '结果', createdAt: '', status: 'pending', next: 0, total }
  // Answers with a copy: the store would otherwise hold the very object that later steps change,
  // and its state would move without a set.
  const changed = (patch: Partial<ShareCopyTask>) => {
    Object.assign(task, patch)
    return { copy: { ...task } }
  }
  // Neither may be taken up by the store: one belongs to a nested record, the other is cancelled.
  const others: ShareCopyTask[] = [
    { ...task, id: 'other', nestedPath: '0' },
    { ...task, id: 'other', status: 'cancelled' },
  ]
  fake.answerKinds('vrd:share', {
    'copy-jobs': () => ({ copies: others }),
    'copy-start': ({ id }) => changed({ id, error: undefined }),
    'copy-cancel': () => changed({ status: 'cancelled' }),
    'copy-resume': () => {
      // Moves on before onStep runs, so a test sees the number of the step just done.
      task.next += 1
      onStep?.(task, store)
      return changed(task.next === total ? { status: 'completed' } : {})
    },
  })
  const store = await started(new SaveCopyStore({ deliveryId }, '结果'))
  return { store, startedIds: () => fake.askedKind('vrd:share', 'copy-start').map(({ id }) => id) }
}

// The first run stops at 2 with the error. The second starts there and takes in 101 results, which
// brings next to 102 without completing. The third finishes. One new id plus 'other' makes a set
// of 2, so all three runs used the same task.
test('a saving that fails or is very long goes on as the same task', async () => {
  const { store, startedIds } = await aCopyOf(150, task => {
    if (task.next === 2) task.error = '空间不足'
  })
  await store.save()
  expect(store.state).toMatchObject({ task: { next: 2 }, error: '空间不足', busy: false })
  await store.save()
  expect(store.state).toMatchObject({ task: { next: 102 }, error: '' })
  await store.save()
  expect(store.state.task?.status).toBe('completed')
  expect(new Set([...startedIds(), 'other']).size).toBe(2)
})

// The cancelling comes from within step 3, while the run is waiting for that answer. Two different
// ids show that the cancelled task was not taken up again.
test('cancelling the rest ends the run after its step, and the next press begins another task', async () => {
  const { store, startedIds } = await aCopyOf(9, (task, running) => {
    if (task.next === 3) void running.cancelRest()
  })
  await store.save()
  await pass()
  expect(store.state.task).toMatchObject({ next: 3, status: 'cancelled' })
  await store.save()
  expect(new Set(startedIds()).size).toBe(2)
})

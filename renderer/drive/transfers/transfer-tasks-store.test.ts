/*
 * Drives the store against a fake desktop that answers by request kind, and checks the rules and
 * figures that the views show. Most store tests start from aDialog, which returns once the first
 * reads are done, then send notices or hold back answers and let time go by with pass. The lengths
 * of those waits depend on the store's refresh delay of 300 ms.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { CloudTransferItem, CloudTransferSummary } from '../../../common/drive/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { formatBinaryBytes } from './transfer-labels.ts'
import { itemControls, percentOf, taskControls } from './transfer-rules.ts'
import { TransferTasksStore } from './transfer-tasks-store.ts'

const channel = 'vrd:cloud-transfer-tasks'

/**
 * Paused by default, a phase that waits for the user, so the entries offer their controls.
 */
function aTask(given: Partial<CloudTransferSummary> = {}): CloudTransferSummary {
  const totals = { total: 0, files: 0, folders: 0, bytes: 0, done: 0, sent: 0, failed: 0, skipped: 0 }
  return { id: 'new', name: 'data', phase: 'paused', createdAt: 0, ...totals, ...given }
}

/**
 * A conflict by default, the one phase that the batch box applies to.
 */
function anItem(given: Partial<CloudTransferItem> = {}): CloudTransferItem {
  const file = { name: 'a', path: 'data/a', kind: 'file', size: 1, sent: 0 } as const
  return { seq: 7, ...file, phase: 'conflict', canMerge: false, canVersion: false, ...given }
}

/**
 * Two tasks are listed, new before old. Without an initial id the store picks the first and reads
 * the list again, and the pass lets both reads settle. Notify stands for the runner saying that
 * something has changed.
 */
async function aDialog(initialTaskId?: string) {
  const fake = new FakeDesktop().answerKinds(channel, {
    list: () => ({ tasks: [aTask(), aTask({ id: 'old' })] }),
    items: () => ({ total: 1, items: [anItem()] }),
    control: () => ({}),
  })
  aPageOn(fake)
  const store = new TransferTasksStore({ desktop: fake.desktop, initialTaskId })
  const end = store.start()
  onTestFinished(end)
  await pass()
  return { fake, store, end, notify: () => fake.push('vrd:cloud-transfers-changed') }
}

test('the newest task is selected, and its entries are read only while they are shown', async () => {
  const { fake, store } = await aDialog()
  expect(store.state.taskId).toBe('new')
  expect(fake.askedKind(channel, 'items')).toEqual([])
  store.showItems({ failuresOnly: true })
  await pass()
  expect(fake.askedKind(channel, 'items')).toEqual([{ kind: 'items', taskId: 'new', offset: 0, failuresOnly: true }])
  store.setAppliesToAll(true)
  store.select('old')
  // Selecting another task closes the entries and unticks the batch box, so a choice made for one
  // task does not carry over to the next.
  expect(store.state).toMatchObject({ itemsOpen: false, items: [], appliesToAll: false })
})

test('a burst of notices makes one read, and those during a read one more', async () => {
  // An id given at the start spares the store from choosing a task, so no second query comes in
  // between.
  const { fake, notify, end } = await aDialog('old')
  const reads = fake.hold(channel)
  // The notices are 100 ms apart. The timer set by the first fires after 300 ms and starts the
  // read that is held here; the later ones only note that another is wanted.
  for (let round = 0; round < 9; round++) {
    notify()
    await pass(100)
  }
  expect(reads).toHaveLength(1)
  reads[0]?.resolve({ tasks: [] } as never)
  // The follow-up read waits for the same delay, counted from the end of the first.
  await pass(300)
  expect(reads).toHaveLength(2)
  reads[1]?.resolve({ tasks: [] } as never)
  // This notice has set a timer when the store ends, and still no third read may follow.
  notify()
  end()
  await pass(1000)
  expect(reads).toHaveLength(2)
})

test('the answer for a page that was left is dropped', async () => {
  const { fake, store } = await aDialog()
  const reads = fake.hold(channel)
  store.turnTaskPage(1)
  store.turnTaskPage(-1)
  await pass()
  // The first held read belongs to the page that was turned to and left again. The read for the
  // way back remains unanswered, so the tasks expected below are those from before both turns.
  reads[0]?.resolve({ tasks: [aTask({ id: 'of the second page' })] } as never)
  await pass()
  expect(store.state.tasks.map(({ id }) => id)).toEqual(['new', 'old'])
})

test('a page whose last entry has been dealt with gives way to the one before it', async () => {
  const { fake, store, notify } = await aDialog()
  // One more than a page of 50, so the second page starts at offset 50 and holds a single entry.
  let total = 51
  fake.answerKinds(channel, {
    list: () => ({ tasks: [aTask()] }),
    items: ({ offset = 0 }) => ({ total, items: offset < total ? [anItem({ seq: offset })] : [] }),
    control: () => ({}),
  })
  store.showItems({ failuresOnly: true })
  store.turnItemPage(1)
  await pass()
  expect(store.state.items).toMatchObject([{ seq: 50 }])
  // The entry at offset 50 is gone, so the next read finds that page empty and the store turns
  // back to offset 0.
  total = 50
  notify()
  await pass(300)
  expect(store.state).toMatchObject({ itemOffset: 0, items: [{ seq: 0 }] })
})

test('the next read takes away the failure of the one before, but not that of a control', async () => {
  const { fake, store, notify } = await aDialog()
  // Waits just long enough for the refresh delay to run out and the read to be answered.
  async function errorAfterRead() {
    notify()
    await pass(300)
    return store.state.error
  }
  // Given again after each refusal, so that the reads that follow succeed.
  const answers = { list: () => ({ tasks: [aTask()] }), items: () => ({ total: 0, items: [] }), control: () => ({}) }
  fake.refuse(channel, 'DISK_FULL', '磁盘空间不足。')
  const whileFailing = await errorAfterRead()
  fake.answerKinds(channel, answers)
  expect(whileFailing).toBe('磁盘空间不足。')
  expect(await errorAfterRead()).toBe('')

  fake.refuse(channel, 'BUSY', '请先暂停任务。')
  await store.control('retry')
  fake.answerKinds(channel, answers)
  // The refused control left its message in place of the empty read failure. The two differ, so
  // the successful read does not clear it.
  expect(await errorAfterRead()).toBe('请先暂停任务。')
})

test('the batch box reaches only skipping and keeping both, and only from a conflict', async () => {
  const { fake, store } = await aDialog()
  store.setAppliesToAll(true)
  // Awaited one after the other, since the store ignores a control while an earlier one is busy.
  for (const action of ['skip', 'keep-both', 'version'] as const) await store.control(action, anItem())
  await store.control('skip', anItem({ phase: 'failed' }))
  // Maps a request to true if it went to the whole batch and else to its entry number. Creating a
  // version and skipping a failed entry stay with entry 7 although the box is ticked.
  expect(fake.askedKind(channel, 'control').map(({ all, seq }) => all ?? seq)).toEqual([true, true, 7, 7])
  fake.refuse(channel, 'BUSY', '请先暂停任务，再处理未完成项目。')
  await store.control('retry')
  expect(store.state).toMatchObject({ busy: false, error: '请先暂停任务，再处理未完成项目。' })
})

// Each row holds a task, the labels it offers and the labels for a conflict that can become a new
// version. Retrying needs failures and a task that waits: the running task has a failure and does
// not offer it.
test.each<[Partial<CloudTransferSummary>, string, string]>([
  [{ phase: 'transferring', failed: 1 }, '暂停 取消任务', ''],
  [{ phase: 'paused' }, '继续 取消任务', '创建新版本 保留两份 跳过'],
  [{ phase: 'partial', failed: 1 }, '继续 重试失败项 取消任务', '创建新版本 保留两份 跳过'],
  [{ phase: 'cancelled', cleanupPending: true }, '重试取消清理', ''],
  [{ phase: 'cancelled', cleanupPending: false }, '', ''],
])('a task that is %j offers "%s", and for a conflict "%s"', (given, forTask, forItem) => {
  const offered = [taskControls(aTask(given)), itemControls(aTask(given), anItem({ canVersion: true }))]
  expect(offered.map(controls => controls.map(({ label }) => label).join(' '))).toEqual([forTask, forItem])
})

test('figures never promise more than is done', () => {
  // 1 done and 2 skipped of 9 make 33.3, and 9999 of 10000 must stay below 100.
  const tasks = [{ total: 0 }, { total: 9, done: 1, skipped: 2 }, { total: 10_000, done: 9999 }]
  expect(tasks.map(given => percentOf(aTask(given)))).toEqual([0, 33.3, 99.9])
  expect([1023, 1536, 2 ** 30, 2 ** 50].map(formatBinaryBytes)).toEqual(['1023 B', '1.5 KiB', '1.0 GiB', '1024.0 TiB'])
})

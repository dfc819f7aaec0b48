/*
 * Drives the engine through a whole session view against a scripted service, so that drafts,
 * echoes, storage and polling are tested together. `answers` can be changed in the middle of a
 * test, and takes effect at the next read; `pass` lets the time go by that the engine's 1200 ms
 * rounds need. What happened is then read from `sent`, the requests made, from `drafts`, the
 * stored entries, and from the view's own state.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { invalidInput } from '../../../common/errors/index.ts'
import { noAnswer, refusal } from '../../account/scripted-service.fixture.ts'
import { pass } from '../../base/page.fixture.ts'
import { aComputer, computerId } from '../cloud.fixture.ts'
import { clearCloudPendingOperation, writeCloudPendingOperation } from '../operations/pending-operation.ts'
import type { CloudSessionStore } from '../session/cloud-session-store.ts'
import { aCloudView, aRead, draftOf, messages, target } from '../session/session.fixture.ts'
import { echoStatusText } from './echoes.ts'
import { settleStoredOperation } from './settle-stored-operation.ts'

/**
 * Fixed, so that the addresses of receipts can be scripted before the operation exists.
 */
const id = '00000000-0000-4000-8000-000000000001'
const pendingKey = 'cloud-computer-pending-v1'
const autostart = { capabilities: { task_autostart_v1: true, chat_controls: true } }
const receiptRead = `GET /operations/${id}`
const submissionRead = `GET /task-submissions/${id}`
const unknownSubmission = refusal(404, 'CLOUD_TASK_SUBMISSION_NOT_FOUND')
const unknownOperation = refusal(404, 'CLOUD_OPERATION_NOT_FOUND')

const aReceipt = (status: string, result = {}) => ({ operation_id: id, computer_id: computerId, status, result })
/**
 * Its `client_message_id` is what ties an echo to the item in the session, as `hasArrived` prefers
 * it to an id derived from the operation.
 */
const aSubmission = (status: string, more = {}) => ({
  ...aReceipt(status),
  project_id: 'p1',
  client_message_id: 'm1',
  ...more,
})
const echoLines = (view: CloudSessionStore) => view.operations.state.echoes.map(echoStatusText)

/**
 * Two operations in one test get the same id too, and so share one receipt address.
 */
function withKnownIds() {
  const ids = vi.spyOn(crypto, 'randomUUID').mockReturnValue(id)
  onTestFinished(() => ids.mockRestore())
}

/**
 * The spaces around the text are deliberate input: the posted text comes without them, while a
 * composer that is left alone still has them.
 */
async function sending(options: Parameters<typeof aCloudView>[0]) {
  withKnownIds()
  const page = await aCloudView(options)
  page.view.type(' 画一张图 ')
  expect(page.view.send({ effort: 'high', permission: 'read_only' })).toBe(true)
  await pass()
  return page
}

test('a task submission is posted only while the service doesn’t know it, and is echoed until the session has it', async () => {
  const { view, answers, sent, drafts } = await sending({
    computer: { ...autostart, state: 'stopped' },
    answers: { [submissionRead]: unknownSubmission, 'POST /task-submissions': refusal(503) },
  })
  // The first check found no submission and posted it. The 503 doesn't end a submission, so the
  // next round asks again, gets the same answer and posts the same body.
  await pass(1200)
  const [first, second] = sent('POST /task-submissions')
  expect(first).toMatchObject({ text: '画一张图', effort: 'high', permission: 'read_only', tariff_version: 1 })
  expect(second).toEqual(first)
  expect(draftOf(view).text).toBe('')

  answers[submissionRead] = aSubmission('waiting_computer')
  await pass(1200)
  expect(echoLines(view)).toEqual(['正在启动云端电脑，就绪后自动发送…'])
  // The 503 had left an error. A receipt that is neither final nor uncertain clears it.
  expect(view.operations.state.error).toBe('')
  answers[submissionRead] = aSubmission('accepted_by_runtime')
  await pass(1200)
  view.type('下一条')
  // The operation is settled and out of storage, yet its echo goes on blocking the next message
  // until the session shows the sent one.
  expect(drafts.has(pendingKey)).toBe(false)
  expect(view.state.conditions.canSend).toBe(false)

  // 'm1' matches the `client_message_id` that the submission brought.
  answers['GET /sessions/s1'] = aRead({ items: [{ id: 't:1', clientId: 'm1' }] })
  await pass(2000)
  expect(echoLines(view)).toEqual([])
  expect(view.state.conditions.canSend).toBe(true)
  expect(sent('POST /task-submissions')).toHaveLength(2)
})

test.each([
  ['at once', 0],
  ['while the service can’t be reached', 1],
])('a message whose view is left %s is posted all the same', async (_case, posts) => {
  withKnownIds()
  const { view, sent, leave } = await aCloudView({
    computer: autostart,
    answers: { [submissionRead]: unknownSubmission, 'POST /task-submissions': refusal(503) },
  })
  view.type('画一张图')
  view.send({ effort: 'high', permission: 'read_only' })
  if (posts > 0) await pass()
  expect(sent('POST /task-submissions')).toHaveLength(posts)
  leave()
  await pass()
  // One more post in both cases, but by different ways. Left at once, the view ends while the
  // operation is being stored, and `carryOut` posts it afterwards. Left later, the operation is
  // already followed, and the hook in `onStart` posts it: 1 + 1 = 2.
  expect(sent('POST /task-submissions')).toHaveLength(posts + 1)
})

test('a message that was sent long ago isn’t posted when the view that picked it up is left', async () => {
  const body = { operation_id: id, project_id: 'p1', session_id: 's1', text: '画一张图' }
  // 86,400,000 ms is one day, too old for `mayBePosted` when the view ends.
  const preview = { attachments: [], sentAt: Date.now() - 86_400_000 }
  const { view, sent, leave } = await aCloudView({
    computer: autostart,
    answers: { [submissionRead]: refusal(503) },
    stored: { [pendingKey]: { path: `/computers/${computerId}/task-submissions`, body, preview } },
  })
  // The 503 on the read keeps the submission followed, so the leaving hook does have something to
  // decide on.
  expect(view.operations.hasSubmission).toBe(true)
  leave()
  await pass()
  expect(sent('POST /task-submissions')).toEqual([])
})

// Rows with an empty computer go through `/operations`, where a refusal of the post ends the
// operation. Those with `autostart` go through `/task-submissions`, where a 401 doesn't. The last
// wait, 601,200 ms, is ten minutes and one more round of 1200 ms.
test.each([
  ['a refused post', {}, { 'POST /operations': refusal(401) }, 0, '连接暂时不可用'],
  ['a post that the desktop lets not pass', {}, { 'POST /operations': invalidInput('无效') }, 0, '连接暂时不可用'],
  ['a rejection', {}, { [receiptRead]: aReceipt('rejected') }, 0, '操作未完成，输入已保留'],
  ['a cancelled submission', autostart, { [submissionRead]: aSubmission('cancelled') }, 0, '发送已取消'],
  ['ten minutes of a lapsed sign-in', autostart, { 'POST /task-submissions': refusal(401) }, 601_200, '超过 10 分钟'],
])('after %s the message is back in the composer, and saved there', async (_case, computer, given, waitMs, error) => {
  // Defaults for both ways of sending; what a row gives is spread after them and wins.
  const answers = { [receiptRead]: unknownOperation, [submissionRead]: unknownSubmission, 'POST /operations': {} }
  const { view, drafts } = await sending({ computer, answers: { ...answers, ...given } })
  // Only the last row waits: until the time is up its message must stay stored as pending, not
  // come back early.
  if (waitMs) expect(drafts.has(pendingKey)).toBe(true)
  await pass(waitMs)
  expect(view.operations.state.error).toContain(error)
  expect(draftOf(view).text).toBe('画一张图')
  // The failed echo stays visible but doesn't block sending. It goes when the next message to the
  // same target is followed.
  expect(echoLines(view)).toEqual(['发送未完成，内容已保留'])
  expect(view.state.conditions.canSend).toBe(true)
  // Compares the whole storage, so this also proves that the pending operation is gone.
  expect([...drafts]).toMatchObject([['cloud-composer-v1', { entries: [{ text: '画一张图' }] }]])
})

test('a rejected message goes in front of what was typed since', async () => {
  const { view, answers } = await sending({ answers: { 'POST /operations': {}, [receiptRead]: aReceipt('pending') } })
  // The composer is already empty here, since the message left it as soon as the operation was
  // stored.
  view.type('再加图例')
  answers[receiptRead] = aReceipt('rejected')
  await pass(1200)
  expect(draftOf(view).text).toBe('画一张图\n\n再加图例')
})

test('what is typed while a message is still being stored is the next one', async () => {
  withKnownIds()
  const { view } = await aCloudView({ answers: { 'POST /operations': {}, [receiptRead]: aReceipt('pending') } })
  view.type('画一张图')
  view.send({ effort: 'high', permission: 'read_only' })
  // The composer still holds the message while it is being stored. Once that is done, the sent
  // text is taken off the front: "画一张图再" without "画一张图" leaves "再".
  view.type('画一张图再')
  await pass()
  expect(draftOf(view).text).toBe('再')
})

test('an operation whose post was lost waits for the user, who repeats the very same one', async () => {
  const { view, sent } = await sending({ answers: { 'POST /operations': noAnswer, [receiptRead]: unknownOperation } })
  // Four rounds of 1200 ms. An unknown receipt is reported from 4000 ms on, so 3600 would be too
  // soon and 4800 is enough.
  await pass(4800)
  expect(view.operations.state.error).toBe('暂未收到操作回执，可以重试原操作。')
  // The phase is still `following`, and only `idle` takes a new operation.
  expect(await view.operate({ kind: 'session.stop' })).toBe(false)
  view.operations.retry()
  await pass()
  const [first, ...others] = sent('POST /operations')
  // Exactly two posts with equal bodies: the retry reuses the operation, id included, rather than
  // making a new one.
  expect(others).toEqual([first])
})

test('an operation is posted though the answer to the last one’s post is still out', async () => {
  const { view, answers, sent } = await sending({
    answers: { 'POST /operations': () => new Promise(() => {}), [receiptRead]: aReceipt('applied') },
  })
  await pass(1200)
  // The stop shares its id with the message, so without this the old receipt would settle it too.
  answers[receiptRead] = aReceipt('pending')
  // Not awaited, because `carryOut` waits for its post and that gets no answer here. The hanging
  // first post doesn't hold it up: `posting` is compared by operation and only keeps the same one
  // from being posted twice.
  void view.operate({ kind: 'session.stop' })
  await pass()
  expect(sent('POST /operations')).toMatchObject([{ kind: 'session.send' }, { kind: 'session.stop' }])
})

test('a new project that its dialog has given up keeps no session from working', async () => {
  const { view, sent } = await aCloudView({ answers: { [receiptRead]: unknownOperation } })
  // Stored without going through the engine, which picks it up from storage and follows it.
  await writeCloudPendingOperation(1, { path: '/tasks', body: { operation_id: id, name: '低氧' } })
  await pass(1200)
  expect(view.state.conditions.busy).toBe(true)
  // The receipt is still unknown at the next round. That makes the engine look into storage, find
  // the entry gone and return to idle without an error.
  await clearCloudPendingOperation(1, id)
  await pass(1200)
  expect(view.operations.state).toEqual({ phase: 'idle', echoes: [], error: '' })
  // An operation that was picked up is followed, not posted, unless it is a submission that the
  // service doesn't know.
  expect(sent('POST /tasks')).toEqual([])
})

test('a sidebar that waits for a message of the shown session leaves it to the session’s view', async () => {
  const { answers, drafts } = await sending({ answers: { [receiptRead]: aReceipt('pending'), 'POST /operations': {} } })
  answers[receiptRead] = aReceipt('applied')
  const settling = settleStoredOperation(1)
  await pass()
  // The receipt says applied already, but the entry has to outlast the sidebar's read: the view
  // needs it until its own next round, at most 1200 ms away, has settled the message.
  expect(drafts.has(pendingKey)).toBe(true)
  await pass(1200)
  await settling
  expect(drafts.has(pendingKey)).toBe(false)
})

test('a turn can be stopped while a message waits for it to end', async () => {
  const { view, sent, drafts } = await sending({
    computer: autostart,
    snapshot: { status: 'running', turn_id: 't1' },
    answers: { [submissionRead]: aSubmission('waiting_turn'), 'POST /operations': {} },
  })
  // Busy and stoppable at once: the waiting submission blocks new messages, not the stop.
  expect(view.state.conditions).toMatchObject({ busy: true, primary: { mode: 'stop', enabled: true } })
  await view.stop()
  // The stop is posted beside the submission, neither stored nor followed. That is why the echo
  // and the pending entry below are still those of the message.
  expect(sent('POST /operations')).toMatchObject([{ kind: 'session.stop', session_id: 's1', turn_id: 't1' }])
  expect(echoLines(view)).toEqual(['等待上一轮结束后自动发送…'])
  expect(drafts.has(pendingKey)).toBe(true)
})

test('an operation that can’t be stored isn’t posted, and the composer stays as it is', async () => {
  // The entry of another operation makes storing fail. `send` has returned true by then, so the
  // failure shows only in the engine's state.
  const { view, sent } = await sending({ stored: { 'cloud-sidebar-operation-v1': {} } })
  expect(view.operations.state).toMatchObject({ phase: 'idle', error: '请先确认上一个云端操作的结果。', echoes: [] })
  // Spaces and all: the draft is changed in `follow`, which isn't reached when storing fails.
  expect(draftOf(view).text).toBe(' 画一张图 ')
  expect(sent('POST /operations')).toEqual([])
})

test('an uncertain outcome blocks the view, also in the next window, until the user has looked', async () => {
  const { reopen, drafts, sent, answers } = await sending({
    answers: { 'POST /operations': {}, [receiptRead]: aReceipt('uncertain') },
  })
  // The entry is still stored, so the new window follows it and reads the same uncertain receipt.
  const view = await reopen()
  expect(view.operations.state.phase).toBe('uncertain')
  expect(view.state.conditions.busy).toBe(true)
  await view.operations.confirmUncertain()
  expect(view.state.conditions.busy).toBe(false)
  expect(drafts.has(pendingKey)).toBe(false)
  // Confirming frees the view and clears the storage, but the echo remains as a reminder until the
  // message turns up.
  expect(echoLines(view)).toEqual(['发送结果待确认，请先核对原会话'])
  expect(sent('POST /operations').length).toBe(1)

  // A plain operation brings no `client_message_id`, so the echo is looked up under the id that
  // `remoteMessageId` makes of the operation's. A queued document with that id counts as arrived.
  answers['GET /sessions/s1'] = aRead({ composer: { items: [{ document: { id: `mobile-${id}` } }] } })
  await pass(2000)
  expect(echoLines(view), 'once it shows in the queue').toEqual([])
})

// The ages lie on either side of the 60,000 ms in `isLongAccepted`: 600,000 is past it, 0 is not.
// The third row is old enough, but a page marked `pending` can't show that the message lies
// further up.
test.each([
  ['sent long ago: it lies further up', 600_000, {}, true],
  ['sent just now: it may still come', 0, {}, false],
  ['sent long ago, but newer than what the service holds', 600_000, { pending: true }, false],
])('a message that the newest page lacks, %s', async (_case, age, answer, canSend) => {
  const body = { operation_id: id, project_id: 'p1', session_id: 's1', text: '画一张图' }
  // The echo takes its `sentAt` from the preview, so the age survives a new window.
  const preview = { attachments: [], sentAt: Date.now() - age }
  const { view } = await aCloudView({
    computer: autostart,
    answers: {
      [submissionRead]: aSubmission('accepted_by_runtime'),
      'GET /sessions/s1': { ...aRead({ items: messages(41, 80), next_cursor: 'c1' }), ...answer },
    },
    stored: {
      [pendingKey]: { path: `/computers/${computerId}/task-submissions`, body, preview },
    },
  })
  await pass(2000)
  view.type('下一条')
  expect(echoLines(view)).toEqual(canSend ? [] : ['消息已发送，正在同步会话…'])
  expect(view.state.conditions.canSend).toBe(canSend)
})

test('a window that died before its draft was saved doesn’t offer the sent message again', async () => {
  const attachment = { id: 'f1', name: 'a.csv', size: 3, mime: 'text/csv' }
  const body = { operation_id: id, project_id: 'p1', session_id: 's1', text: '画一张图' }
  // The draft's file carries the same attachment as the operation's preview, by which it can be
  // told to be part of the sent message.
  const files = [{ key: 'k1', name: 'a.csv', size: 3, value: attachment }]
  const { view } = await aCloudView({
    computer: autostart,
    answers: { [submissionRead]: aSubmission('waiting_turn') },
    stored: {
      [pendingKey]: {
        path: `/computers/${computerId}/task-submissions`,
        body,
        preview: { attachments: [attachment], sentAt: 1 },
      },
      'cloud-composer-v1': {
        version: 1,
        entries: [{ key: JSON.stringify(Object.values(target)), text: '画一张图 ', files }],
      },
    },
  })
  // Picking up waits for the drafts to be restored, and then takes the message out of them: both
  // the text, in spite of its trailing space, and the file.
  expect(draftOf(view)).toMatchObject({ text: '', files: [] })
  // The echo is built from the stored operation alone, not from the draft.
  expect(view.operations.state.echoes).toMatchObject([{ text: '画一张图', attachments: [attachment] }])
})

test('the receipt of another submission settles nothing', async () => {
  // The message went to project 'p1'; a receipt naming 'p2' must not count, even with the right
  // operation id and a final status.
  const { view, drafts } = await sending({
    computer: autostart,
    answers: { [submissionRead]: aSubmission('accepted_by_runtime', { project_id: 'p2' }) },
  })
  // The mismatch is treated like a failed round: the error shows, the entry stays and polling goes
  // on.
  expect(view.operations.state.error).toBe('正在确认原操作结果，可以重试原操作。')
  expect(drafts.has(pendingKey)).toBe(true)
})

test.each([
  ['rejected', '画一张图'],
  ['applied', undefined],
])('what is typed after an edit of the queue that is %s is the next message', async (status, editing) => {
  withKnownIds()
  const item = { id: 'q1', document: { id: 'm1', parts: [{ type: 'text', text: '画图' }] } }
  // With `editingId` set, sending rewrites the queued item 'q1' instead of adding a message.
  const { view, answers, sent } = await aCloudView({
    snapshot: { composer: { items: [item], editingId: 'q1', revision: 3 } } as never,
    answers: { 'POST /operations': {}, [receiptRead]: aReceipt('pending') },
  })
  view.type('画一张图')
  view.send({ effort: 'high', permission: 'read_only' })
  await pass()
  view.type('再加图例')
  expect(sent('POST /operations')).toMatchObject([{ queue_action: 'edit', queue_item_id: 'q1', text: '画一张图' }])

  // The service goes on answering with the page from before the edit.
  answers[receiptRead] = aReceipt(status)
  await pass(1200)
  expect(draftOf(view).text).toBe('再加图例')
  // After a rejection the rewritten text returns to the edit, not to the draft. Once applied, the
  // edit is over even though the page still names 'q1' as being edited.
  expect(view.state.editing?.text).toEqual(editing)
})

test('the rewritten text of a queued message is still there after a look at another page', async () => {
  const queueWith = (text: string) => {
    const item = { id: 'q2', document: { id: 'm2', parts: [{ type: 'text', text }] } }
    return { session_id: 's1', composer: { items: [item], editingId: 'q2', revision: 3 } }
  }
  const { view, answers, reopen } = await aCloudView({ snapshot: queueWith('画图') as never })
  view.type('画一张图')
  // What was typed is kept while the queued text is still "画图", the one the rewriting started
  // from.
  expect((await reopen()).state.editing?.text).toBe('画一张图')
  // Now the queued text itself differs, so the kept rewriting no longer applies and the newer text
  // is shown.
  answers['GET /sessions/s1'] = aRead(queueWith('改画表'))
  expect((await reopen()).state.editing?.text, 'rewritten elsewhere since').toBe('改画表')
})

test('a new session goes on under its thread’s id, with what was typed meanwhile and its tab', async () => {
  const { view, answers, moves, sent } = await sending({
    computer: { capabilities: { queue: true } },
    shown: { ...target, sessionId: 'draft:1' },
    answers: { 'GET /sessions/draft%3A1': aRead({}), 'POST /operations': {}, [receiptRead]: aReceipt('pending') },
  })
  view.type('再加图例')
  view.changeTab({ tab: 'files' })
  // The receipt names another session than the one sent to, which makes `succeed` move the draft
  // to the new key before the view moves.
  answers[receiptRead] = aReceipt('applied', { session_id: 's1' })
  await pass(1200)
  expect(sent('POST /operations')).toMatchObject([{ kind: 'session.send' }])
  expect(moves).toEqual([target])
  // Read under 's1': the text typed under 'draft:1' came along.
  expect(draftOf(view).text).toBe('再加图例')
  expect(view.state.conditions.split).toBe(true)
  expect(view.state.conditions.progressText).toBe('消息已接收，等待云端更新…')
})

test('a file that has grown too large to be saved is never sent', async () => {
  const { view, sent } = await aCloudView()
  // 13,334 characters of three UTF-8 bytes each are 40,002 bytes, so the limit is on bytes and not
  // on characters.
  const file = { path: 'a.md', version: 'v1', buffer: '字'.repeat(13_334) }
  await expect(view.saveFile(file)).rejects.toThrow('超过 40 KB')
  expect(sent('POST /operations')).toEqual([])
  expect(view.state.conditions.busy).toBe(false)
})

test('a session whose first message was sent from a view that was left is shown under its new id', async () => {
  const { view, moves } = await aCloudView({
    shown: { ...target, sessionId: 'draft:1' },
    answers: { 'GET /sessions/draft%3A1': aRead({ session_id: 's1' }) },
  })
  // No operation is stored here. The move comes from the session's own answer, which names 's1'
  // when asked for 'draft:1'.
  expect(moves).toEqual([target])
  expect(view.state.open.target).toEqual(target)
})

test.each([
  ['the same terms', 1, undefined, [{ action: 'start', tariff_version: 1 }]],
  ['new terms that are accepted', 2, 'confirm', [{ action: 'start', tariff_version: 2 }]],
  ['new terms that are declined', 2, 'cancel', []],
] as const)('a start under %s', async (_case, tariff_version, choice, posted) => {
  const computer = aComputer({ state: 'stopped' })
  // Changes the tariff version alone, so the other compared fields agree and the rows differ in
  // nothing else.
  const billing = { ...computer.service.billing, tariff_version }
  const offer = { ...computer.service, id: 'standard', revision: 1, name: '标准型', billing }
  const { view, sent } = await aCloudView({ computer, answers: { 'GET /catalog': { offers: [offer] } } })
  await view.computerStart.request(computer)
  // The question comes up just in the rows that have a choice to make; equal terms start the
  // computer without one.
  expect(Boolean(view.computerStart.state.asking)).toBe(Boolean(choice))
  if (choice) view.computerStart[choice]()
  await pass()
  // Accepting posts the new version, 2, not the one the computer last ran under. Declining posts
  // nothing.
  expect(sent('POST /lifecycle')).toMatchObject(posted)
})

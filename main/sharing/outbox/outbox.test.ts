/*
 * Drives the outbox from outside, through the requests the app makes, against a service whose
 * answers can be held, lost or refused. The tests follow a share through confirmation, failure,
 * resumption, cancellation and expiry, and look at three places: the job that is listed, the texts
 * and files in the local store, and the requests that arrived. Faults are set before the step they
 * should hit, and `world` moves the clock or replaces the conversation in between.
 */
import { expect, test } from 'vitest'
import type { ShareDraft } from '../../../common/sharing/index.ts'
import type { Capability } from '../../../services/collaboration/capabilities.ts'
import { faults } from '../../../tests/support/services.ts'
import { failureOf } from '../../account/account.fixture.ts'
import { anItem, aSharer, aView, type Sharer } from '../sharing.fixture.ts'

const dayMs = 86_400_000
const conversation = async ({ ask }: Sharer) => (await ask({ kind: 'source', sessionId: 's' })).source

/**
 * Each row names the capability to turn off, a change to the draft and the refusal. Where the
 * first is `undefined`, the service offers everything and the draft itself is at fault.
 */
const cases: [Capability | undefined, Partial<ShareDraft>, string][] = [
  ['permanent_shares', { duration: 'permanent' }, '当前服务端尚未支持永久分享，请升级服务后重试。'],
  ['publication', {}, '此服务端尚未开启所选图文分享能力。'],
  ['local_files_snapshot', {}, '此服务端尚未开启文件分享。'],
  ['single_file_attachment', { delivery: 'attachment' }, '此服务端尚未开启附件发送。'],
  ['save_copy', { permissions: { download: true, saveCopy: true, forward: false } }, '所选分享权限尚不可用。'],
  [undefined, { permissions: { download: 1 } as never }, '分享权限无效。'],
  [undefined, { recipients: [{ kind: 'group', id: '../groups' }] }, '接收方无效。'],
  [undefined, { mode: 'individual' }, '无效的分享草稿。'],
]

test.each(cases)(
  'without %s, a draft with %j is refused before anything is kept or sent',
  async (off, given, refusal) => {
    const { services, messenger, world, writeFiles, fileSource, share } = await aSharer()
    if (off) messenger.turnOff(off)
    await writeFiles({ a: 'a' })
    // The refusal arrives as a failed target of a listed job, not as a rejected request.
    expect((await share(await fileSource('a'), given))?.targets[0]).toMatchObject({ status: 'failed', error: refusal })
    expect(services.requests(/snapshots/).length).toBe(0)
    expect(world.store.files.size).toBe(0)
  },
)

test('an answer is sent as it was when the user confirmed, without its context if the service takes none', async () => {
  const sharer = await aSharer()
  const { services, messenger, world, ask, settled, restart, jobOf } = sharer
  // The failed bootstrap stops the job after its content was frozen but before anything was sent.
  services.faults.next(/bootstrap/, faults.answerWith(503))
  const job = await sharer.share(await conversation(sharer))
  expect(job?.targets[0]?.error).toBe('分享服务暂不可用，请稍后继续。')
  restart()
  // From here on a fresh reading would find another conversation, so the old answer can only come
  // from what was stored.
  world.revision++
  world.view = aView([anItem('t9:1', 'userMessage', '别的')])
  // The capability goes away after the freezing, so the context has to be dropped from a payload
  // that already exists.
  messenger.turnOff('agent_source_context')
  await ask({ kind: 'enqueue-resume', id: job?.id ?? '' })
  await settled()
  expect((await jobOf(job?.id ?? ''))?.status).toBe('completed')
  expect(services.requests(/agent-text/).map(request => request.json())).toEqual([
    expect.objectContaining({ messages: [expect.anything(), { role: 'agent', text: '画好了' }] }),
  ])
})

test('a draft that is confirmed twice runs once, and cannot be changed under its id', async () => {
  const sharer = await aSharer()
  const { services, ask, draftOf, settled } = sharer
  const draft = draftOf(await conversation(sharer))
  // Holding the bootstrap keeps the first run under way while the draft is confirmed again.
  const held = services.hold(/bootstrap/)
  await ask({ kind: 'enqueue', draft })
  expect((await ask({ kind: 'enqueue', draft })).job.status).toBe('running')
  await expect(ask({ kind: 'enqueue', draft: { ...draft, note: '改' } })).rejects.toThrow('此分享已提交。')
  held.release()
  await settled()
  expect((await ask({ kind: 'enqueue', draft })).job.status).toBe('completed')
  // By now the draft is compared with a stored record, whose refusal is worded differently from
  // the one for a job under way.
  await expect(ask({ kind: 'send', draft: { ...draft, note: '改' } })).rejects.toThrow('不能修改后重复发送')
  // A single bootstrap shows that none of the repeated requests started a second run.
  expect(services.requests(/bootstrap/)).toHaveLength(1)
})

test('a cancelled job gives up its content at once, and its row after 30 days', async () => {
  const sharer = await aSharer()
  const { services, world, ask, share, jobOf } = sharer
  services.faults.next(/bootstrap/, faults.answerWith(503))
  const id = (await share(await conversation(sharer)))?.id ?? ''
  // This makes sure that the content was stored at all, as its absence after the cancellation
  // would otherwise prove nothing.
  expect(world.store.texts.get('share-pending-outbox')).toContain('画好了')
  await ask({ kind: 'cancel', id })
  expect(world.store.texts.get('share-pending-outbox')).not.toContain('画好了')
  // Resuming doesn't revive a cancelled job.
  expect((await ask({ kind: 'enqueue-resume', id })).job.status).toBe('cancelled')
  world.aheadMs = 31 * dayMs
  // Another share has to run before the row is looked for, since old rows give way when new ones
  // come in.
  await share(await conversation(sharer))
  expect(await jobOf(id)).toBeUndefined()
})

test('a share that has arrived keeps no copy of its files', async () => {
  const { world, writeFiles, fileSource, share } = await aSharer()
  await writeFiles({ a: 'a' })
  expect((await share(await fileSource('a')))?.status).toBe('completed')
  expect(world.store.files.size).toBe(0)
})

test('a share that is cancelled halfway through its upload is listed so, and its snapshot is revoked', async () => {
  const { services, ask, writeFiles, fileSource, share, jobOf } = await aSharer()
  await writeFiles({ a: 'a' })
  // A refusal at `finalize` stops the share when its file is uploaded but no recipient has it yet.
  services.faults.next(/finalize/, faults.answerWith(409))
  const job = await share(await fileSource('a'))
  expect(job).toMatchObject({ status: 'paused', targets: [{ error: '分享请求未确认，请核对后继续。' }, {}] })
  await ask({ kind: 'cancel', id: job?.id ?? '' })
  expect(await jobOf(job?.id ?? '')).toMatchObject({ status: 'cancelled', targets: [{ status: 'cancelled' }, {}] })
  // The id comes from the service's own log of effects, and reading that snapshot must now fail as
  // revoked.
  expect(() =>
    services.office.sharing.snapshots.read(String(services.effects('share-snapshot.created')[0]?.detail)),
  ).toThrow('已撤销')
})

test('a share that is cancelled during an outage keeps no copy of its files either', async () => {
  const { services, world, ask, writeFiles, fileSource, share } = await aSharer()
  await writeFiles({ a: 'a' })
  services.faults.next(/finalize/, faults.answerWith(409))
  const id = (await share(await fileSource('a')))?.id ?? ''
  // The revocation fails, so the cancellation is reported as an error, yet the local files must be
  // gone all the same.
  services.faults.next(/revoke/, faults.answerWith(503))
  await expect(ask({ kind: 'cancel', id })).rejects.toThrow()
  expect(world.store.files.size).toBe(0)
})

test('a quit ends the share under way and sends none of those behind it, which say later that they are unfinished', async () => {
  const sharer = await aSharer()
  const { services, businessRequests, ask, draftOf, settled, jobOf, cardsFrom } = sharer
  const drafts = [draftOf(await conversation(sharer)), draftOf(await conversation(sharer))]
  const held = services.hold(/bootstrap/)
  for (const draft of drafts) await ask({ kind: 'enqueue', draft })
  // Waiting for the request to arrive makes sure that the first share is really under way when the
  // manager closes, with the second still behind it.
  await held.arrived
  businessRequests.manager.close()
  await settled()
  // The answer is let go only after everything has settled, so it comes too late to carry the
  // share on.
  held.release()
  for (const { id } of drafts) {
    expect((await jobOf(id))?.targets[0]?.error).toBe('发送未完成，请重试；已发送的内容不会重复投递。')
  }
  expect(cardsFrom()).toEqual([])
})

test('one recipient who is gone does not keep the share from the other, and nothing goes out after its expiry', async () => {
  const sharer = await aSharer()
  const { messenger, trial, friend, world, ask, share } = sharer
  // The friend is the first recipient and the group the second, which gives the order of the
  // targets below.
  messenger.unfriend(trial, friend)
  const job = await share(await conversation(sharer), { duration: '1d' })
  expect(job?.targets).toMatchObject([
    { status: 'failed', error: '当前接收方或分享权限不可用。' },
    { status: 'confirmed' },
  ])
  // Exactly one day later the share of `1d` counts as expired, so the recipient who failed can't
  // be tried again.
  world.aheadMs = dayMs
  expect(await failureOf(ask({ kind: 'resume', id: job?.id ?? '' }))).toMatch(/^SHARE_EXPIRED/)
})

test('asking after a lost answer finds what was delivered, and sends nothing', async () => {
  const sharer = await aSharer()
  const { services, ask, share } = sharer
  // The first publication takes effect but its answer is lost, and the second never arrives. To
  // the sender both look the same, hence `unknown` twice in the first row below.
  services.faults.next(/publish$/, faults.loseAnswer())
  services.faults.next(/publish$/, faults.dropRequest())
  const job = await share(await conversation(sharer))
  const postsBefore = services.requests(/^POST/).length
  const { job: found, receipt } = await ask({ kind: 'reconcile', id: job?.id ?? '' })
  // The rows are the job after sharing, the job after asking, and the receipt. Asking confirms the
  // first target; the second turns `pending` in the job, so it can be sent again, while the
  // receipt still calls it `unknown`.
  expect([job, found, receipt].map(result => result?.targets.map(({ status }) => status))).toEqual([
    ['unknown', 'unknown'],
    ['confirmed', 'pending'],
    ['confirmed', 'unknown'],
  ])
  expect(services.requests(/^POST/)).toHaveLength(postsBefore)
})

test('a cancelled share says who had got it already, though the answer was lost', async () => {
  const sharer = await aSharer()
  const { services, ask, share } = sharer
  services.faults.next(/publish$/, faults.loseAnswer())
  services.faults.next(/publish$/, faults.dropRequest())
  const job = await share(await conversation(sharer))
  // Cancelling finds out about the lost answer first, so a target that was reached isn't reported
  // as cancelled.
  const cancelled = { status: 'cancelled', targets: [{ status: 'confirmed' }, { status: 'cancelled' }] }
  expect((await ask({ kind: 'cancel', id: job?.id ?? '' })).job).toMatchObject(cancelled)
})

test('asking after a share of which nothing was sent finds it as it is', async () => {
  const sharer = await aSharer()
  sharer.services.faults.next(/bootstrap/, faults.answerWith(503))
  const job = await sharer.share(await conversation(sharer))
  // The job must come back equal in full, with its error and its unsent targets.
  expect((await sharer.ask({ kind: 'reconcile', id: job?.id ?? '' })).job).toEqual(job)
})

test('only 50 unfinished shares fill the outbox; the finished ones make room, and all are listed from memory', async () => {
  const sharer = await aSharer()
  const { world, messenger, trial, friend, recipients, ask, share } = sharer
  const source = await conversation(sharer)
  const toFriend = { recipients: recipients.slice(0, 1) }
  const toGroup = { recipients: recipients.slice(1) }
  // One share more than the limit: the 51st finds room because a finished one gives way, which
  // leaves 50 in the list.
  for (let count = 0; count < 51; count++) expect((await share(source, toGroup))?.status).toBe('completed')
  expect((await ask({ kind: 'jobs' })).jobs).toHaveLength(50)

  messenger.unfriend(trial, friend)
  // The friend is gone, so these shares stay paused. Each pushes out one of the finished ones
  // until 50 unfinished records fill the outbox.
  for (let count = 0; count < 50; count++) expect((await share(source, toFriend))?.status).toBe('paused')
  const refused = await share(source, toGroup)
  expect(refused?.targets[0]?.error).toBe('分享记录已达本地容量上限，请先处理未完成的投递。')
  // Any access to the store now fails, so the list below can only come from memory.
  world.around = () => Promise.reject(new Error('The store was asked'))
  const { jobs } = await ask({ kind: 'jobs' })
  // The 50 stored shares and the refused one, which exists only as a job. It is the newest and so
  // comes first.
  expect(jobs.length).toBe(51)
  expect(jobs[0]?.id).toBe(refused?.id)

  world.around = (_name, work) => work()
  // A cancelled share counts as finished, so it can make room for the next one.
  await ask({ kind: 'cancel', id: jobs[1]?.id ?? '' })
  expect((await share(source, toGroup))?.status).toBe('completed')
})

test('finished shares are listed for 30 days', async () => {
  const sharer = await aSharer()
  const { world, recipients, ask, share } = sharer
  const source = await conversation(sharer)
  const toGroup = { recipients: recipients.slice(1) }
  await share(source, toGroup)
  world.aheadMs = 31 * dayMs
  // Listing alone removes nothing, so the old row is still there after 31 days. The share that
  // follows takes its place, which is why the count is 1 again.
  expect((await ask({ kind: 'jobs' })).jobs).toHaveLength(1)
  await share(source, toGroup)
  expect((await ask({ kind: 'jobs' })).jobs).toHaveLength(1)
})

test('an outbox of another version is left as it is', async () => {
  const sharer = await aSharer()
  const stored = JSON.stringify([{ version: 2 }])
  sharer.world.store.texts.set('share-outbox', stored)
  // Here the request itself is rejected, and no job with a failed target comes back.
  expect(await failureOf(sharer.share(await conversation(sharer)))).toMatch(/^SHARE_STORE_INVALID/)
  // Comparing all the texts shows both that the foreign outbox is untouched and that nothing was
  // stored beside it.
  expect([...sharer.world.store.texts.values()]).toEqual([stored])
})

test('messages and papers that changed behind the dialog are not sent', async () => {
  const { services, messenger, trial, friend, group, ask, share } = await aSharer({ samples: ['literature'] })
  const chat = messenger.direct(trial, friend)
  const messageIds = ['一', '二', '三'].map(text => messenger.send(chat, trial, text))
  // A message recalled before the dialog opens is still listed, but as one that can't be
  // forwarded. The second is recalled only after the source was read, so sharing has to notice the
  // change.
  messenger.recall(chat, trial, messageIds[0] ?? '')
  const { source } = await ask({ kind: 'direct-source', threadId: chat.id, messageIds })
  expect(source.candidates.map(({ author }) => author)).toEqual(['林晓', '林晓', '不可转发的消息'])
  messenger.recall(chat, trial, messageIds[1] ?? '')
  expect((await share(source))?.targets[0]?.error).toBe('消息已变化，请重新选择后转发。')

  const ofGroup = await ask({
    kind: 'direct-source',
    threadId: group.id,
    messageIds: [messenger.send(group, trial, '四')],
  })
  expect((await share(ofGroup.source))?.targets[0]?.error).toBe('群消息暂支持逐条转发。')

  const { papers } = services.office
  const [paper] = papers.page(trial.id, { favorite_only: false, page: 1 }).items
  if (!paper) throw new Error('There is no sample paper')
  const library = await ask({ kind: 'library-source', objects: [{ kind: 'literature', id: paper.id }] })
  expect(library.source).toMatchObject({ title: paper.title, singleFileAttachment: false })
  // The edit changes the paper's version after the source was read, so the revision that the draft
  // holds no longer matches.
  papers.edit(paper.id, { ...paper, year: 1999 })
  expect((await share(library.source))?.targets[0]?.error).toBe('资源版本已变化，请重新打开分享。')
})

/*
 * Checks that a delivered operation takes effect once at most, even if its receipt is lost or the
 * host restarts, and that the journal on disk is what ensures this. Tests deliver an operation
 * under a fixed id, disturb the relay, the bridge or the journal, deliver it again, and then look
 * at the receipts and at the requests that reached the runtime. Others cover what the journal must
 * not hold, how old receipts share their rounds with reads, and when the catalogue is published.
 * Time moves there by `world.now`, and `tick` runs a round.
 */
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { aQuestion } from '../../../common/questions/questions.fixture.ts'
import type { RemoteScope } from '../../../common/remote/index.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { PhoneOperation } from '../../../tests/support/services/phone.ts'
import { aHost, cloud } from '../host.fixture.ts'

/** Its `thrice` loses an operation's receipt, and delivers the operation again before and after a restart. */
async function aHostWithRepeats(scope: Partial<RemoteScope>) {
  const host = await aHost(scope)
  const { deliver, restartBridge, relay, posted } = host
  let count = 0
  async function thrice(fields: PhoneOperation) {
    const operation = { ...fields, operation_id: `op_${++count}` }
    // Only the post of the receipt fails. By then the operation has been carried out.
    relay.failing = /operations/
    await expect(deliver(operation)).rejects.toThrow('lost')
    // Matches only an empty path, so the relay takes every post again.
    relay.failing = /^$/
    // This repeat is answered from the entries in memory, and the one after the restart from the
    // journal file.
    await deliver(operation)
    await restartBridge()
    const receipt = await deliver(operation)
    expect(receipt.status, JSON.stringify([operation, receipt])).toBe('applied')
    // The lost post counts too. Three equal receipts show that the first result was kept and not
    // worked out again.
    expect(posted(`/op_${count}`)).toEqual([receipt, receipt, receipt])
    return receipt.result
  }
  return { ...host, thrice }
}

test('each kind has one effect, though its receipt is lost and it comes again before and after a restart', async () => {
  const { thrice, ask, runtime, folder, catalog } = await aHostWithRepeats({ cloud: true })
  await writeFile(join(folder, 'a.txt'), 'a')

  await thrice({ kind: 'directory.list' })
  const { project_id } = await thrice({ kind: 'project.create', name: '剂量' })
  // Each change raises the project's revision by one, so the revisions 0, 1 and 2 fit only if no
  // repeat was carried out.
  await thrice({ kind: 'project.update', project_id, expected_revision: 0, patch: { description: '三批' } })
  await thrice({ kind: 'project.archive', project_id, expected_revision: 1 })
  await thrice({ kind: 'project.restore', project_id, expected_revision: 2 })
  const draft = await thrice({ kind: 'session.create' })
  // The session gets a new id here, which the later steps use. The draft's id is found again in
  // `former_ids` at the end.
  const { session_id, turn_id } = await thrice({ kind: 'session.send', session_id: draft.session_id, text: '一' })
  await thrice({ kind: 'queue.enqueue', session_id, text: '二' })
  const expected_revision = (await ask({ session_id })).composer?.revision
  // With the queue paused, stopping the turn doesn't start the waiting `二`, so `turn/start` is
  // counted once.
  await thrice({ kind: 'queue.update', session_id, expected_revision, queue_action: 'pause' })
  await thrice({ kind: 'session.stop', session_id, turn_id })
  await thrice({ kind: 'files.save', session_id, path: 'a.txt', version: sha256Hex('a'), file_text: 'b' })
  await thrice({ kind: 'files.rename', session_id, path: 'a.txt', target: 'b.txt' })
  await thrice({ kind: 'session.files', session_id, expected_revision: 0, paths: ['b.txt'] })
  await thrice({ kind: 'session.restore', session_id })

  // A second run of `project.create` would find the name taken and leave another folder with a
  // suffix.
  expect((await readdir(folder)).sort()).toEqual(['b.txt', '剂量'])
  const effects = ['project/create', 'project/update', 'turn/start', 'turn/interrupt'] as const
  // The three updates are the new description, the archiving and the restoring.
  expect(effects.map(method => runtime.requests(method).length)).toEqual([1, 3, 1, 1])
  const sessions = [{ id: session_id, former_ids: [draft.session_id], topicFiles: { revision: 1, paths: ['b.txt'] } }]
  expect(await catalog('sessions')).toMatchObject(sessions)
})

test('so it is with an approval and the run of a plan', async () => {
  const { thrice, ask, runtime, world, turnsStarted } = await aHostWithRepeats({})
  // The host's clock counts milliseconds and `expires_at` seconds, so this plan has an hour left.
  const limits = { binding_revision: 1, expires_at: world.now / 1000 + 3600, max_run_minutes: 1 }
  const plan_context = { plan_id: 'a'.repeat(32), execution_id: 'b'.repeat(32), result_required: true, ...limits }
  const { session_id, turn_id } = await thrice({
    kind: 'plan.run',
    text: '汇总',
    permission: 'workspace',
    plan_context,
  })
  expect(turnsStarted()).toBe(1)

  const command = { threadId: session_id, turnId: turn_id, itemId: 'item', command: 'ls', cwd: '/' }
  const asking = { reason: null, availableDecisions: ['accept' as const] }
  // Stays pending until the approval below is delivered, so it can't be awaited here.
  const decided = runtime.ask('item/commandExecution/requestApproval', { ...command, ...asking })
  await expect.poll(async () => (await ask({ session_id })).approval_count).toBe(1)
  const approval_id = (await ask({ session_id })).approvals[0]?.id
  await thrice({ kind: 'session.approve', session_id, turn_id, approval_id, decision: 'accept' })
  expect(await decided).toEqual({ result: { decision: 'accept' } })
})

test('an operation that its host does not outlive is uncertain, and its late end spoils no later journal', async () => {
  const { deliver, restartBridge, runtime, addSession, turnsStarted, journalPath } = await aHost()
  const send = { operation_id: 'cut', kind: 'session.send', session_id: addSession('旧'), text: '一' } as const
  const held = runtime.holdNextAnswer('turn/start')
  const first = deliver(send)
  // The runtime has the request but its answer is held back, so the journal still says `prepared`
  // when the bridge restarts. Loading turns that into `uncertain`.
  await held.arrived
  await restartBridge()
  const message = '电脑重新启动，请核对原操作结果；不会重复提交任务。'
  expect(await deliver(send)).toEqual({ status: 'uncertain', result: { message } })
  await deliver({ operation_id: 'later', kind: 'directory.list' })

  held.release()
  // The old host now tries to write its result, but its journal file is closed. Otherwise it would
  // write its own entries over the file, and `later` would be gone.
  await expect(first).rejects.toMatchObject({ code: 'REMOTE_DISABLED' })
  expect(Object.keys(JSON.parse(await readFile(journalPath, 'utf8')))).toEqual(['cut', 'later'])
  expect(turnsStarted()).toBe(1)
})

test('the phone can read a session before a restarted host has sent the receipts of months', async () => {
  const { deliver, restartBridge, ask, tick, relay, journalPath, addSession } = await aHost()
  // Provides a genuine entry, which is then copied under a hundred ids.
  await deliver({ operation_id: 'first', kind: 'directory.list' })
  const { first } = JSON.parse(await readFile(journalPath, 'utf8'))
  const months = Array.from({ length: 100 }, (_, index) => [`op_${index}`, first])
  await writeFile(journalPath, JSON.stringify(Object.fromEntries(months)))
  await restartBridge()
  const receipts = () => relay.posts.filter(({ path }) => /op_/.test(path)).length
  await ask({ session_id: addSession('旧') })
  // A round sends ten old receipts at most, so the read is answered while others still wait.
  expect(receipts()).toBeLessThan(100)
  for (let round = 0; round < 100; round++) await tick()
  // Ten rounds would be enough. The remaining ones show that no receipt is sent twice.
  expect(receipts()).toBe(100)
})

test('nothing is done that could not be written down first, and a damaged journal is never replaced', async () => {
  const { deliver, restartBridge, runtime, journalPath } = await aHost()
  const create = { operation_id: 'p', kind: 'project.create', name: '剂量' } as const
  // A folder in the place of the temporary file makes the write of the journal fail.
  await mkdir(`${journalPath}.tmp`)
  await expect(deliver(create)).rejects.toThrow()
  expect(runtime.requests('project/create')).toEqual([])
  await rm(`${journalPath}.tmp`, { recursive: true })
  // The same id works now, because `prepare` took its entry out again when the write failed.
  expect((await deliver(create)).status).toBe('applied')

  // The first can't be parsed, the second is no record, and the third has an entry without a
  // receipt. `load` throws for each before it comes to its own save.
  for (const damaged of ['{"p":', '[]', '{"p":1}']) {
    await writeFile(journalPath, damaged)
    await expect(restartBridge()).rejects.toThrow()
    expect(await readFile(journalPath, 'utf8')).toBe(damaged)
  }
})

test('an answer reaches the agent, and not the journal', async () => {
  const { thrice, deliver, ask, startRemoteTask, runtime, journalPath } = await aHostWithRepeats({})
  const { session_id, turn_id } = await startRemoteTask()
  const call = { threadId: session_id, turnId: turn_id, callId: 'call', tool: 'request_user_input' }
  const reply = runtime.ask('item/tool/call', { ...call, arguments: { purpose: 'decision', questions: [aQuestion()] } })
  await expect.poll(async () => (await ask({ session_id })).waiting_input).toBe(true)
  const question_key = (await ask({ session_id })).questions[0]?.key
  const answer = { kind: 'session.answer', session_id, turn_id, question_key } as const

  // A blank answer, no answer and one that is too long. The question stays open after these
  // refusals, so the real answer below still finds it.
  for (const answers of [[' '], [], ['a'.repeat(20_001)]]) {
    expect(await deliver({ ...answer, answers })).toMatchObject({
      status: 'rejected',
      result: { code: 'INVALID_INPUT' },
    })
  }
  await thrice({ ...answer, answers: ['hunter2'] })
  expect(JSON.stringify(await reply)).toContain('hunter2')
  // The repeats in `thrice` carried the answer as well, so this covers the journal as rewritten
  // after a restart.
  expect(await readFile(journalPath, 'utf8')).not.toContain('hunter2')
})

test('a probe calls off a run that has not begun, for good', async () => {
  const { deliver } = await aHost()
  const calledOff = { status: 'rejected', result: { code: 'PLAN_CANCELLED_BEFORE_DISPATCH' } }
  expect(await deliver({ operation_id: 'run', kind: 'plan.run', plan_reconcile_only: true })).toEqual(calledOff)
  // The probe has left a receipt under this id, so the real run gets that receipt and isn't
  // started.
  expect(await deliver({ operation_id: 'run', kind: 'plan.run' })).toEqual(calledOff)
})

test('only the kinds that have changed are sent, in pages, soon after a change and again after a failure', async () => {
  const { tick, relay, addSession, act, world } = await aHost(cloud)
  for (let index = 0; index < 250; index++) addSession(`会话 ${index}`)
  async function pagesAfter(ms: number) {
    world.now += ms
    await tick().catch(() => {})
    // `splice` empties the record, so each call reports only the posts of its own round. Failed
    // posts are among them.
    return relay.posts.splice(0).map(({ body }) => `${body.kind} ${(body.items as []).length} ${body.complete}`)
  }
  // A kind without items still takes one page, or the relay wouldn't learn that it is empty.
  const empty = ['plans', 'plan_runs', 'plan_events'].map(kind => `${kind} 0 true`)
  const full = 'sessions 100 false'
  expect(await pagesAfter(0)).toEqual(['projects 1 true', full, full, 'sessions 50 true', ...empty])
  // The regular wait is over and the catalogue is built again, but each hash is as before, so
  // nothing is sent.
  expect(await pagesAfter(30_000)).toEqual([])

  await act('sessionRename', { id: addSession('新'), name: '改名' })
  // The change alone would be due after 250 ms, but builds are at least 2000 ms apart, and the
  // last was at the previous step.
  expect(await pagesAfter(1999)).toEqual([])
  relay.failing = /catalog/
  // The first page fails and ends the round, so the sessions aren't tried. The next attempt is due
  // 3000 ms later.
  expect(await pagesAfter(1)).toEqual(['projects 1 true'])
  relay.failing = /^$/
  expect(await pagesAfter(2999)).toEqual([])
  // The hash of `projects` was dropped before the failed post, so it is sent again. The 251
  // sessions make pages of 100, 100 and 51, and the empty kinds are unchanged.
  expect(await pagesAfter(1)).toEqual(['projects 1 true', full, full, 'sessions 51 true'])
})

import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import type { Step } from '../../services/model/scripts/language.ts'
import { hourMs } from '../../services/store/durations.ts'
import { sha256 } from '../../services/store/tokens.ts'
import { TestComputer } from '../support/services/cloud-computer.ts'
import { faults, startServices, steps } from '../support/services.ts'

test('a computer analyses an attached table, and shows the answer and keeps the files while it is stopped', async () => {
  const services = await startServices()
  const computer = await TestComputer.start(services)
  const id = await computer.upload(new File(['group,value\na,1\na,2\nb,4\nb,5\n'], '数据.csv'))

  const receipt = await computer.outcomeOf(await computer.submit('分析这个表格', { attachment_ids: [id] }))
  computer.sessionId = receipt.session_id
  await expect.poll(async () => (await computer.workspace()).sessions[0]?.status, { timeout: 50_000 }).toBe('completed')
  await computer.power('stop')

  const { status, items } = await computer.page()
  expect(status).toBe('completed')
  expect(items[0]).toMatchObject({ clientId: receipt.client_message_id, cloudAttachments: [{ id, name: '数据.csv' }] })
  expect(items.at(-1)?.text).toContain('共有 4 行数据')
  expect(await readdir(computer.folder, { recursive: true })).toContainEqual(expect.stringMatching(/report\.md$/))
  expect(await computer.submit('再来', { attachment_ids: [id] })).toEqual({ refused: 'CLOUD_ATTACHMENT_EXPIRED' })
})

test('a message waits for the turn ahead, unless that asks the user or the computer is stopped', async () => {
  const services = await startServices()
  const computer = await TestComputer.start(services)
  const behindATurn = async (...ending: Step[]) => {
    const turn = deferred()
    services.model.next([steps.silence(turn.promise), ...ending])
    await computer.send('先做这个')
    const waiting = await computer.outcomeOf(await computer.submit('再做那个'), ['waiting_turn'])
    return { endTurn: () => turn.resolve(), outcome: () => computer.outcomeOf(waiting) }
  }

  const patient = await behindATurn(steps.say('好了'))
  const archive = { session_id: undefined, expected_revision: 0 }
  expect(await computer.operate('project.archive', archive)).toEqual({ refused: 'PROJECT_PENDING_SUBMISSION' })
  patient.endTurn()
  const { client_message_id } = await patient.outcome()
  const { items } = await computer.page(page => page.status === 'completed' && page.items.length === 4)
  expect(items.filter(({ text }) => text === '再做那个')).toMatchObject([{ clientId: client_message_id }])

  const asked = await behindATurn(steps.call('run_command', { command: 'true', outside_sandbox: true }))
  asked.endTurn()
  expect(await asked.outcome()).toMatchObject({ status: 'rejected' })
  await computer.operate('session.stop', { turn_id: (await computer.page()).turn_id })
  await computer.page(({ status }) => status === 'interrupted')

  const stopped = await behindATurn()
  await computer.power('stop')
  expect(await stopped.outcome()).toMatchObject({
    status: 'cancelled',
    result: { code: 'CLOUD_COMPUTER_STOP_REQUESTED' },
  })
  const { turnTimings, ...page } = await computer.page()
  expect(page).toMatchObject({ status: 'interrupted', turn_id: null })
  expect(Object.values(turnTimings).map(({ completedAt }) => typeof completedAt)).not.toContain('undefined')
})

test('an operation that is repeated, or whose receipt is lost, late or doubled, has one effect', async () => {
  const services = await startServices()
  const computer = await TestComputer.start(services, { offer: 'basic' })
  await writeFile(join(computer.folder, 'a.txt'), '')
  const ofProject = (expected_revision: number) => ({ session_id: undefined, expected_revision })
  const kinds: [string, object][] = [
    ['project.update', { ...ofProject(0), patch: { name: '常氧' } }],
    ['project.archive', ofProject(1)],
    ['project.restore', ofProject(2)],
    ['session.create', { session_id: undefined }],
    ['session.files', { expected_revision: 0, paths: ['a.txt'] }],
    ['files.save', { path: 'a.txt', version: sha256(''), file_text: '1' }],
    ['files.rename', { path: 'a.txt', target: 'b.txt' }],
    ['session.send', { text: '一' }],
    ['queue.enqueue', { text: '二' }],
  ]
  const mishaps = [faults.dropRequest, faults.loseAnswer, () => faults.delay(300), faults.answerTwice]
  for (const [index, [kind, fields]] of kinds.entries()) {
    const request = { ...fields, operation_id: `operation-number-${index}` }
    services.faults.next(/workspace\/operations/, (mishaps[index % mishaps.length] ?? faults.loseAnswer)())
    const receipts = await Promise.all([computer.operate(kind, request), computer.operate(kind, request)])
    expect(receipts, kind).toMatchObject([{ status: 'applied' }, { status: 'applied' }])
    expect(await computer.operate(kind, { ...request, name: '别的' })).toEqual({
      refused: 'CLOUD_IDEMPOTENCY_CONFLICT',
    })
  }

  const { items } = await computer.page(page => page.status === 'completed' && page.items.length >= 4)
  expect(items.flatMap(({ type, text }) => (type === 'userMessage' ? [text] : []))).toEqual(['一', '二'])
  expect(await computer.workspace()).toMatchObject({ projects: [{ name: '常氧', revision: 3 }], sessions: [{}, {}] })
  const outdated = await computer.operate('project.update', { ...ofProject(0), patch: { name: '旧' } })
  expect(outdated).toMatchObject({ status: 'rejected', result: { code: 'PROJECT_REVISION_CONFLICT' } })
})

test('running time is charged, runs on an advance if allowed, and that is repaid from the next quota', async () => {
  const services = await startServices()
  const computer = await TestComputer.start(services)
  const { id } = services.trial
  const used = () => services.office.quotas.findOpen(id, '5h')?.used ?? 0
  const billing = async () => (await computer.call('GET /billing/snapshot')).computers[0]
  const hourly = (await computer.call('GET /billing/snapshot')).hourly_quota_units

  services.advanceClock(hourMs)
  await expect.poll(used).toBeGreaterThanOrEqual(hourly)
  expect(used()).toBeLessThan(hourly * 1.1)

  await computer.call('POST /billing/preferences', { revision: 0, allow_advance: true })
  services.office.quotas.useUp(id, '5h')
  services.advanceClock(hourMs / 2)
  await expect.poll(async () => (await billing()).advance_remaining_seconds).toBeLessThanOrEqual(1800)
  expect(await billing()).toMatchObject({ state: 'ready', billing_state: 'advance' })
  const another = { name: '另一个', offer_id: 'basic', offer_revision: 1, ...computer.consent }
  expect(await computer.carryOut('/tasks', another)).toEqual({ refused: 'CLOUD_ADVANCE_NEW_COMPUTER_FORBIDDEN' })

  services.advanceClock(hourMs)
  await expect.poll(billing).toMatchObject({ state: 'stopped', stop_reason: 'CLOUD_ADVANCE_EXHAUSTED' })
  expect(services.office.billingNotices.claim(id)).toMatchObject([
    { message: expect.stringContaining('预支运行') },
    { message: expect.stringContaining('已停止') },
  ])
  expect(await computer.power('start')).toEqual({ refused: 'CLOUD_ADVANCE_EXHAUSTED' })

  services.advanceClock(5 * hourMs)
  const agreed = computer.consent
  services.office.computers.tariff.revise()
  const underOldTerms = await computer.outcomeOf(await computer.submit('你好', agreed))
  expect(underOldTerms).toMatchObject({ status: 'rejected', result: { code: 'CLOUD_TARIFF_CHANGED' } })
  await computer.power('start')
  expect(used()).toBeGreaterThanOrEqual(hourly)
})

test('a scheduled shutdown holds for one start, and only its latest revision can be changed', async () => {
  const services = await startServices()
  const computer = await TestComputer.start(services)
  const schedule = (epoch: number, expected_revision: number, after_minutes: number | null) =>
    computer.carryOut(`${computer.path}/shutdown`, { epoch, expected_revision, after_minutes })

  await schedule(1, 0, 10)
  expect(await schedule(1, 0, 20)).toEqual({ refused: 'CLOUD_SHUTDOWN_CHANGED' })
  await services.stop()
  await services.resume()
  expect(await schedule(1, 1, 20)).toEqual({ refused: 'CLOUD_SHUTDOWN_UNAVAILABLE' })
  await computer.power('start')
  expect(await schedule(1, 0, 20)).toEqual({ refused: 'CLOUD_SHUTDOWN_CHANGED' })
  await schedule(2, 0, 10)
  await schedule(2, 1, null)
  services.advanceClock(hourMs)
  await computer.page()
  expect(computer.record.state).toBe('ready')

  await schedule(2, 2, 1)
  services.advanceClock(hourMs)
  await computer.untilState('stopped')
  const [lastRun] = (await computer.call('GET /billing/usage')).items
  expect(lastRun.seconds, 'the time after its end is not charged').toBeLessThan(1.5 * 3600)
})

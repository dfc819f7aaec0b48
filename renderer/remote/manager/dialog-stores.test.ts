/*
 * Drives the two dialog stores, without rendering a dialog, against scripted answers keyed by
 * method and path. The tests change an answer between two calls and then compare the bodies that
 * were posted, because the id in a body shows whether a retry repeated the old operation or began
 * another. `aStart` takes a power store as far as the end of its first confirm, and the shutdown
 * test builds its own store. Time moves through `pass`, so the order of setting an answer, passing
 * time and calling the store matters.
 */
import { expect, test, vi } from 'vitest'
import { refusal, started } from '../../account/scripted-service.fixture.ts'
import { pass } from '../../base/page.fixture.ts'
import { aCatalog, aCloudPage, aComputer, aWorkspace } from '../cloud.fixture.ts'
import { PowerStore } from './power-store.ts'
import { ShutdownStore } from './shutdown-store.ts'

const aReceipt = (status: string, code?: string) => ({ operation_id: 'o', status, result: { code } })

async function aStart(answers: Record<string, unknown>) {
  const id = '00000000-0000-4000-8000-000000000001'
  vi.spyOn(crypto, 'randomUUID').mockReturnValue(id)
  // The computer has to be stopped, or `isPossible` turns the start down before anything is
  // posted.
  const computer = aComputer({ state: 'stopped' })
  const page = aCloudPage({
    'GET /workspace': aWorkspace({ computer }),
    'GET /catalog': aCatalog({ billing: { rules_version: 'r2', tariff_version: 2, mode: 'enforced' } }),
    [`GET /operations/${id}`]: aReceipt('dispatched'),
    ...answers,
  })
  const onClose = vi.fn()
  const power = started(
    new PowerStore({ revision: 1, computer, action: 'start', onCatalog() {}, onChanged() {}, onClose }),
  )
  // Lets the store's opening read finish. Until `isRead` is true, `confirm` returns without
  // sending.
  await pass()
  void power.confirm()
  // The store waits 1000 ms before each of at most 30 receipt reads, so 31,000 ms outlasts a
  // receipt that stays dispatched.
  await pass(31_000)
  return { ...page, power, onClose }
}

test.for([
  ['stays unconfirmed', aReceipt('dispatched'), { note: expect.stringContaining('开机结果仍待确认') }, true],
  ['is throttled', refusal(429), { error: expect.stringContaining('连接暂时不可用') }, true],
  ['is refused', refusal(409, 'CLOUD_TARIFF_CHANGED'), { error: expect.stringContaining('额度规则已更新') }, false],
  ['is rejected', aReceipt('rejected', 'CLOUD_QUEUE_FULL'), { error: expect.stringContaining('任务较多') }, false],
] as const)(
  'a start that %s is retried as the same operation only if it may be on its way',
  async ([, answer, shown, isSame]) => {
    const { power, answers, sent, onClose } = await aStart({ 'POST /lifecycle': answer })
    expect(power.state).toMatchObject({ confirming: false, ...shown })

    // A second id is needed to tell the cases apart: a kept operation still carries the one ending
    // in 1, a forgotten one is replaced by one ending in 2.
    vi.spyOn(crypto, 'randomUUID').mockReturnValue('00000000-0000-4000-8000-000000000002')
    answers['POST /lifecycle'] = aReceipt('applied')
    await power.confirm()
    const [first, second] = sent('POST /lifecycle') as { operation_id: string }[]
    expect(first).toMatchObject({ action: 'start', billing_rules_version: 'r2', tariff_version: 2 })
    expect(first?.operation_id === second?.operation_id).toEqual(isSame)
    // The one close comes from the second, applied confirm, so the first didn't close the dialog.
    expect(onClose.mock.calls.length).toBe(1)
  },
)

test('a metered computer whose offer has gone is not started', async () => {
  const { power, sent } = await aStart({ 'GET /catalog': aCatalog({ id: 'another' }) })
  expect(power.state.error).toBe('电脑配置暂未更新，请刷新后再开机。')
  expect(sent('POST /lifecycle')).toEqual([])
})

test('a shutdown plan is retried unchanged, and not changed once the computer has started again', async () => {
  const inEpoch = (epoch: number) =>
    aComputer({ shutdown: { supported: true, epoch, revision: 3, pending: false, server_time: 1 } })
  const { answers, sent } = aCloudPage({
    'GET /workspace': aWorkspace({ computer: inEpoch(1) }),
    'POST /shutdown': refusal(503),
  })
  const shutdown = started(new ShutdownStore({ revision: 1, computer: inEpoch(1), onCatalog() {} }))
  await pass()
  await shutdown.submit(90)
  answers['POST /shutdown'] = aReceipt('uncertain', 'CLOUD_SHUTDOWN_TOO_LATE')
  // The 15 is ignored here, since the request for 90 minutes is still held after the 503.
  await shutdown.submit(15)
  expect(shutdown.state).toMatchObject({ request: undefined, error: '电脑已经开始关机，无法再修改本次计划。' })

  answers['GET /workspace'] = aWorkspace({ computer: inEpoch(2) })
  // One polling interval, after which the store knows epoch 2 while the dialog was opened at epoch
  // 1. The next submit must therefore send nothing.
  await pass(2000)
  await shutdown.submit(15)
  const [first, ...others] = sent('POST /shutdown')
  expect(first).toMatchObject({ epoch: 1, expected_revision: 3, after_minutes: 90 })
  // Exactly one further post, equal to the first, covers both the unchanged retry and the submit
  // that was held back.
  expect(others).toEqual([first])
})

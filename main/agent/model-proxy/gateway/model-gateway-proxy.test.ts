/*
 * Runs the proxy against the test services over real HTTP and plays the runtime with plain fetch
 * calls. The cases cover recovery after faults, the reporting of a silent model, and refusals.
 * They check both what the runtime receives and what the services recorded, since a second model
 * run wouldn't show in the relayed text.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { systemClock } from '../../../../lib/pure/clock.ts'
import { faults, startServices, steps } from '../../../../tests/support/services.ts'
import { ModelGatewayProxy } from './model-gateway-proxy.ts'

const responses = 'POST /api/model/v1/responses'
const never = new AbortController().signal

async function aProxy() {
  const services = await startServices()
  const key = services.tokenFor()
  const activities: unknown[] = []
  const upstream = `${services.origin}/api/model/v1`
  const proxy = new ModelGatewayProxy({
    upstream,
    key,
    request: fetch,
    clock: systemClock,
    // Does nothing, so a parked stream stays parked until the test calls `reconnect`.
    failed() {},
    onActivity: activity => activities.push(activity),
  })
  const url = `${await proxy.listen()}/responses`
  onTestFinished(async () => void (await proxy.close()))
  const body = JSON.stringify({
    model: 'vrd-default',
    stream: true,
    input: [{ type: 'message', role: 'user', content: '你好' }],
  })
  // Repeated calls send the same body and no client request id, so they share one idempotency key.
  const ask = (token = key) => fetch(url, { method: 'POST', body, headers: { authorization: `Bearer ${token}` } })
  return { services, proxy, activities, ask }
}

test.each([
  ['a cut stream', faults.cutAfter(4), 1],
  ['a lost answer', faults.loseAnswer(), 1],
  ['an outage', faults.answerWith(503), 1],
  ['every event sent twice', faults.answerTwice(), 0],
  ['a slow answer', faults.delay(50), 0],
])('after %s the runtime gets each event once, and the model runs once', async (_name, fault, parked) => {
  const { services, proxy, ask } = await aProxy()
  services.model.next([steps.say('你好，世界')])
  services.faults.next(responses, fault)
  const received = ask().then(response => response.text())
  // The break must have parked the stream first, or `reconnect` would find nothing to reopen. Rows
  // with 0 expect no parking.
  await expect.poll(() => proxy.pending).toBe(parked)
  await proxy.reconnect(never)

  const events = (await received).trim().split('\n\n')
  expect(events.at(-1)).toContain('response.completed')
  // Asking again must yield the same events without another accepted request, which the count
  // below confirms.
  expect(await (await ask()).text()).toBe(await received)
  expect(new Set(events).size).toBe(events.length)
  expect(services.effects('model-request.accepted')).toHaveLength(1)
  expect(proxy.requests).toEqual([])
})

test('a silent model shows as waiting, then as long running, and is stopped by closing', async () => {
  const { services, proxy, activities, ask } = await aProxy()
  // Frozen before the request, so that the stream's start and last progress are both 0.
  const now = vi.spyOn(performance, 'now').mockReturnValue(0)
  onTestFinished(() => now.mockRestore())
  services.model.next([steps.silence()])
  // Resolves although the model is silent, because the response head is flushed before the first
  // event.
  await ask()
  for (const time of [19_999, 20_000, 120_000]) {
    now.mockReturnValue(time)
    proxy.refreshActivity()
  }
  expect(await proxy.close()).toBe(true)
  // 19,999 reports nothing, being 1 ms short of the silence limit. The final undefined comes from
  // closing, which ends the activity.
  expect(activities).toEqual(['waiting', 'long_running', undefined])
  expect(services.effects('model-request.cancelled')).toHaveLength(1)
})

test('a wrong token reaches nothing, and a used-up quota reaches the runtime unchanged', async () => {
  const { services, ask } = await aProxy()
  expect((await ask('wrong')).status).toBe(404)
  services.office.quotas.useUp(services.trial.id, 'week')
  expect(await (await ask()).text()).toContain('QUOTA_WEEK_EXCEEDED')
  // The one request is the quota refusal; the call with the wrong token was turned away by the
  // proxy itself.
  expect(services.requests(responses)).toHaveLength(1)
})

/*
 * Orders faults on running services, sends nickname changes and compares two things: what reached
 * the client and how often the change took effect. The second shows whether a fault skipped the
 * work, did it once or did it twice, which the answer alone can't tell.
 */
import { expect, test } from 'vitest'
import { faults, startServices } from '../../tests/support/services.ts'
import type { Fault } from './fault.ts'

const renameRoute = 'POST /api/auth/update-profile'

async function aRenamer() {
  const services = await startServices()
  const token = services.tokenFor()
  const rename = (nickname = 'a') => services.request(renameRoute, { token, body: { nickname } })
  return { services, rename, effectCount: () => services.effects('nickname.changed').length }
}

/**
 * Tells two failures apart: 'nothing' if no answer came at all, 'broken' if the status and headers
 * came but the body couldn't be read to its end.
 */
async function whatArrives(sent: Promise<Response>): Promise<string> {
  const response = await sent.catch(() => undefined)
  if (!response) return 'nothing'
  const body = await response.text().catch(() => 'broken')
  return `${response.status} ${response.headers.get('content-type')} ${body}`
}

// Each row gives a name, a fault, what arrives and the number of effects. The plain body
// `{"nickname":"a"}` has 16 bytes, so cutting after 5 breaks it and padding to 18 adds two blanks.
test.each<[string, Fault, string, number]>([
  ['answerWith', faults.answerWith(503, { detail: 'x' }), '503 application/json {"detail":"x"}', 0],
  ['dropRequest', faults.dropRequest(), 'nothing', 0],
  ['loseAnswer', faults.loseAnswer(), 'nothing', 1],
  ['delay', faults.delay(1), '200 application/json {"nickname":"a"}', 1],
  ['cutAfter', faults.cutAfter(5), '200 application/json broken', 1],
  ['cutAfter, with nothing', faults.cutAfter(0), '200 application/json broken', 1],
  ['answerTwice', faults.answerTwice(), '200 application/json {"nickname":"a"}', 2],
  ['wrongContentType', faults.wrongContentType(), '200 text/html {"nickname":"a"}', 1],
  ['withoutHeader', faults.withoutHeader('Content-Type'), '200 null {"nickname":"a"}', 1],
  ['padBodyTo', faults.padBodyTo(18), '200 application/json {"nickname":"a"}  ', 1],
])('%s', async (_name, fault, arrives, effects) => {
  const { services, rename, effectCount } = await aRenamer()
  services.faults.next(renameRoute, fault)
  expect(await whatArrives(rename())).toBe(arrives)
  expect(effectCount()).toBe(effects)
})

test('an order holds for its own requests, as often as was said or until it is withdrawn', async () => {
  const { services, rename } = await aRenamer()
  const status = async () => (await rename()).status
  // The oldest order, but for another method, so it must never answer the POST requests below.
  services.faults.always('GET /api/auth/update-profile', faults.answerWith(500))
  // A bare path fits every method. Being older than the pattern below, this order answers the
  // first two requests and is then used up.
  services.faults.next('/api/auth/update-profile', faults.answerWith(503), 2)
  const withdraw = services.faults.always(/^POST .*profile/, faults.answerWith(502))
  expect(await status()).toBe(503)
  expect(await status()).toBe(503)
  expect(await status()).toBe(502)
  expect(await status()).toBe(502)
  withdraw()
  expect(await status()).toBe(200)
  // Requests that a fault answered are recorded as well: two with 503, two with 502 and one with
  // 200.
  expect(services.requests(renameRoute)).toHaveLength(5)
})

test('out of order: the first request is served first and answered last', async () => {
  const { services, rename, effectCount } = await aRenamer()
  // Both requests must share this one fault, because it keeps the first one's release between its
  // calls.
  services.faults.next(renameRoute, faults.answerOutOfOrder(), 2)
  let firstAnswered = false
  const first = rename('first').then(() => (firstAnswered = true))
  // The second request may only be sent once the first has done its work, or their roles could be
  // swapped.
  await expect.poll(effectCount).toBe(1)
  // A full round trip of an unrelated request gives a first answer that wasn't held back time to
  // show up.
  await services.request('GET /api/v1/legal/documents')
  expect(firstAnswered).toBe(false)
  await Promise.all([first, rename('second')])
  expect(services.effects('nickname.changed').map(({ detail }) => detail)).toEqual(['first', 'second'])
})

test('a held answer leaves when it is released, and does not keep the services from stopping', async () => {
  const { services, rename } = await aRenamer()
  const released = services.hold(renameRoute)
  const forgotten = services.hold(renameRoute)
  const first = rename()
  // Makes sure that the first request has taken the first hold before the second is sent.
  await released.arrived
  const second = whatArrives(rename())
  await forgotten.arrived
  released.release()
  expect((await first).status).toBe(200)
  await services.stop()
  // This answer was never released, so stopping the services has to end its connection.
  expect(await second).toBe('nothing')
})

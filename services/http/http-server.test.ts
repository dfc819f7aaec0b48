/*
 * Sends malformed and repeated requests to running services and checks the answers. The table of
 * malformed requests goes through a raw sender, since paths such as `/api/v1/../auth/me` must
 * arrive unaltered; the later tests use the services' own request helper. The last two tests show
 * how an idempotency key ties a stored answer to one request of one account.
 */
import { once } from 'node:events'
import { request as httpRequest } from 'node:http'
import { describe, expect, test } from 'vitest'
import { faults, startServices, traceHeaders } from '../../tests/support/services.ts'
import { answerOf, outcomeOf } from '../answers.fixture.ts'

const renameRoute = 'POST /api/auth/update-profile'

interface Sent {
  headers?: Record<string, string | undefined>
  body?: string
}

/** Unlike `fetch`, this sends path and headers exactly as given. */
async function sendRaw(origin: string, address: string, { headers = {}, body }: Sent) {
  const [method, path] = address.split(' ')
  // A row leaves out a usual header by setting it to `undefined`; it is dropped here, before Node
  // sees it.
  const given = Object.entries(headers).filter(([, value]) => value !== undefined)
  const request = httpRequest(origin, { method, path, headers: Object.fromEntries(given), agent: false })
  const [response] = await once(request.end(body), 'response')
  const { detail } = JSON.parse(Buffer.concat(await response.toArray()).toString())
  return `${response.statusCode} ${detail?.message}`
}

// Each row gives an address, what differs from the usual request, and how the answer must begin.
// The 65,537 spaces are one byte over the usual 64 KiB, and are refused for their size before they
// are parsed.
test.each<[string, Sent, string]>([
  ['GET /api/v1/unbuilt', {}, '404 The local services have no route /api/v1/unbuilt'],
  ['GET /api/v1/unbuilt', { headers: { authorization: 'Bearer stale' } }, '404'],
  ['GET /api/auth/me/', {}, '404'],
  ['GET //api/auth/me', {}, '404'],
  ['GET /api/v1/../auth/me', {}, '404'],
  ['GET /api/auth/%6de', {}, '404'],
  ['GET /api/v1/legal/documents/constructor', { headers: { authorization: undefined } }, '404'],
  ['DELETE /api/auth/me', {}, '405 /api/auth/me takes GET'],
  ['GET /api/auth/me', { headers: { host: 'evil.example' } }, '421'],
  ['GET /api/auth/me', { headers: { authorization: undefined } }, '401'],
  ['GET /api/auth/me', { headers: { traceparent: undefined } }, '422 headers.traceparent is missing'],
  ['GET /api/auth/me', { headers: { 'idempotency-key': 'a/b' } }, '422 headers.idempotency-key must be'],
  ['GET /api/auth/me?x=1', {}, '422 query.x is not known'],
  ['GET /api/auth/avatar?size=96&size=96', {}, '422 query.size is given twice'],
  ['GET /api/auth/avatar-library', {}, '400 This route takes no bearer token'],
  ['POST /api/auth/logout', { body: '{}' }, '400 This route takes no body'],
  [renameRoute, { body: '{' }, '400 The body is not JSON'],
  [renameRoute, { body: '{}', headers: { 'content-type': 'text/plain' } }, '415 Content-Type must be application/json'],
  [renameRoute, { body: '{"nickname":1,"age":2}' }, '422 body.nickname must be string; body.age is not known'],
  [renameRoute, { body: ' '.repeat(65_537) }, '413 The body may have at most 65536 bytes'],
])('%s with something wrong (%#) is told what it was', async (address, sent, told) => {
  const services = await startServices()
  const usual = {
    ...traceHeaders(),
    authorization: `Bearer ${services.tokenFor()}`,
    'content-type': 'application/json',
  }
  // The later spread wins, so a row's headers replace the usual ones name by name, not as a whole.
  const answer = await sendRaw(services.origin, address, { ...sent, headers: { ...usual, ...sent.headers } })
  // Only the start is compared, so a bare `404` accepts any message.
  expect(answer.slice(0, told.length)).toBe(told)
})

test('a refusal never repeats a password', async () => {
  const services = await startServices()
  const body = { phone: services.trial.phone, code: '123456', new_password: 'my secret' }
  const answer = await answerOf(services.request('POST /api/auth/reset-password', { body }))
  // The field at fault must be named, while its value may appear nowhere in the answer.
  expect(answer.body.detail.message).toContain('body.new_password')
  expect(JSON.stringify(answer.body)).not.toContain('my secret')
})

describe('an idempotency key', () => {
  async function aRenamer() {
    const services = await startServices()
    const headers = { 'idempotency-key': 'rename-1' }
    const rename = (nickname: string, token = services.tokenFor()) =>
      services.request(renameRoute, { token, headers, body: { nickname } })
    return { services, rename }
  }

  test('gets the first answer again, after a lost answer and a restart, with one effect', async () => {
    const { services, rename } = await aRenamer()
    services.faults.next(renameRoute, faults.loseAnswer())
    // The client sees a failure although the rename took effect, so the next attempt has to be met
    // with the stored answer.
    await expect(rename('甲')).rejects.toThrow()
    await services.stop()
    await services.resume()
    services.faults.next(renameRoute, faults.answerTwice())
    expect((await answerOf(rename('甲'))).body).toEqual({ nickname: '甲' })
    // A single effect shows that the repeats did not do the work again.
    expect(services.effects('nickname.changed')).toHaveLength(1)
  })

  test('belongs to one request of one account, and is not used up by a refusal', async () => {
    const { services, rename } = await aRenamer()
    // A refusal stores no row, so the key is still free for 甲. With 乙 the body differs, and with
    // it the fingerprint, hence the 409. Rows are looked up by account and key, so another account
    // can use the same key.
    expect(await outcomeOf(rename(''))).toBe('422 REQUEST_INVALID')
    expect(await outcomeOf(rename('甲'))).toBe('200')
    expect(await outcomeOf(rename('乙'))).toBe('409 IDEMPOTENCY_KEY_REUSED')
    expect(await outcomeOf(rename('乙', services.tokenFor(services.addAccount())))).toBe('200')
  })
})

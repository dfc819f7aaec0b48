/*
 * Tests the change feed over HTTP: what ends a held poll, how pages follow each other, and which
 * cursors are refused. The tests share a setup that signs in a reader, fetches the baseline and
 * can start a poll that stays open while the test acts.
 */
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import { answerOf, outcomeOf } from '../answers.fixture.ts'

async function aDriveReader() {
  const services = await startServices()
  const token = services.tokenFor()
  const poll = (query: string, domain = 'drive', reader = token) =>
    services.request(`GET /api/v1/${domain}/changes?${query}`, { token: reader })
  const { body: baseline } = await answerOf(poll('wait_seconds=0'))
  const heldPoll = async () => {
    const answer = answerOf(poll(`wait_seconds=20&cursor=${baseline.next_cursor}`))
    // Two requests are the baseline and the held poll. Waiting for the second makes sure that it
    // has arrived before the test publishes; another poll of changes made earlier would upset this
    // count.
    await expect.poll(() => services.requests(/changes/)).toHaveLength(2)
    // The promise is wrapped in an object because an async function that returned it bare would
    // wait for the answer, which comes only after the test has acted.
    return { answer }
  }
  return { services, poll, baseline, heldPoll }
}

test('a held poll is answered by a change of its own account and domain, and by no other', async () => {
  const { services, baseline, heldPoll } = await aDriveReader()
  expect(baseline).toMatchObject({ schema_version: 'vrd.business-changes/v1', items: [], reset_required: false })
  const { answer } = await heldPoll()
  // Neither this change nor the next may end the poll: the first has the wrong domain, the second
  // the wrong account.
  services.publishChange('collaboration')
  services.publishChange('drive', {}, services.addAccount())
  await services.request('GET /api/v1/legal/documents')
  services.publishChange('drive', { entity_id: 'mine' })
  // The array must match in length too, so the two foreign changes would show up here.
  expect((await answer).body).toMatchObject({ items: [{ entity_id: 'mine' }], reset_required: false })
})

test('a held poll learns at once that its session has ended', async () => {
  const { services, heldPoll } = await aDriveReader()
  const { answer } = await heldPoll()
  services.endSessions()
  expect((await answer).status).toBe(401)
})

test('changes come a hundred a page, in order, also after a restart', async () => {
  const { services, poll, baseline } = await aDriveReader()
  // One more than a page holds, so the second page has a single item.
  for (let count = 1; count <= 101; count++) services.publishChange('drive', { entity_id: String(count) })
  const next = async (page: { next_cursor: string }) =>
    (await answerOf(poll(`wait_seconds=0&cursor=${page.next_cursor}`))).body

  const first = await next(baseline)
  expect(first.items.length).toBe(100)
  expect(first.items[0].entity_id).toBe('1')
  expect(first.has_more).toBe(true)
  await services.stop()
  await services.resume()
  // The cursor from before the restart still works, because the log and its sequences are in the
  // database.
  const second = await next(first)
  expect(second).toMatchObject({ items: [{ entity_id: '101' }], has_more: false })
  expect(await next(second)).toMatchObject({ items: [], next_cursor: second.next_cursor })
})

test('a cursor is good only for the feed and the account that it came from', async () => {
  const { services, poll, baseline } = await aDriveReader()
  const query = `wait_seconds=0&cursor=${baseline.next_cursor}`
  // The baseline cursor names its domain and its account; this request changes the first, the next
  // one the second.
  expect(await outcomeOf(poll(query, 'collaboration'))).toBe('422 CURSOR_INVALID')
  expect(await outcomeOf(poll(query, 'drive', services.tokenFor(services.addAccount())))).toBe('422 CURSOR_INVALID')
  expect(await outcomeOf(poll('wait_seconds=0&cursor=nonsense'))).toBe('422 CURSOR_INVALID')
})

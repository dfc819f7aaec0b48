/*
 * Runs the real queue and error reports against a test service whose answers can be replaced, held
 * back or lost. Most cases record events, flush, and compare what arrived with what the status
 * says. Time is moved by setting how far the clock is ahead, so pauses and budgets run out without
 * waiting. Faults apply to the next matching requests, so they have to be set before the flush
 * that should meet them.
 */
import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { observationCatalogue } from '../../../common/observation-catalogue.ts'
import { writeSealedJson } from '../../../lib/files/sealed-store.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { seededRandom } from '../../../tests/support/random.ts'
import { faults } from '../../../tests/support/services.ts'
import { failureOf } from '../../account/account.fixture.ts'
import { aReporter, hourMs } from '../reporting.fixture.ts'
import type { DiagnosticsQueue } from './diagnostics-queue.ts'
import { ErrorReports } from './error-reports.ts'

const batches = 'POST /api/v1/observability/batches'
const anyUpload = /^POST \/api\/v1\/observability\//

/**
 * Returns the ids in the order of recording, which the tests compare with the order of arrival.
 */
function recordSome(queue: DiagnosticsQueue, count: number, event_name = 'runtime.exit'): string[] {
  const ids = Array.from({ length: count }, newId)
  for (const event_id of ids) queue.record({ event_name, event_id })
  return ids
}

/**
 * Ids in neither list have no answer, so the queue has to keep those events and send them again.
 */
const ack = (accepted: string[], rejected: string[] = []) =>
  faults.answerWith(200, {
    schema_version: 2,
    accepted,
    duplicates: [],
    rejected: rejected.map(event_id => ({ event_id })),
  })

test('the service takes every event of the catalogue, once for each account, and few without one', async () => {
  const { startQueue, arrived, services, account } = await aReporter()
  const queue = startQueue()
  const events = [...observationCatalogue.events.keys()].map(event_name => ({ event_name, event_id: newId() }))
  // The second pass for the account repeats the same ids and must add nothing. The pass without an
  // account repeats them too, but there they count as other events.
  for (const owner of [account.accountKey(), account.accountKey(), '']) {
    for (const event of events) queue.record(event, owner)
  }
  await queue.flush()

  const namesOf = (id?: number) => new Set(arrived().flatMap(event => (event.accountId === id ? event.event_name : [])))
  expect(namesOf(services.trial.id)).toEqual(new Set(observationCatalogue.events.keys()))
  expect(namesOf(undefined)).toEqual(observationCatalogue.anonymous_events)
  // The account's file goes first with 20 events, then nobody's with the 7 that may be sent
  // without an account.
  expect(services.requests(anyUpload).map(request => Reflect.get(Object(request.json()), 'events').length)).toEqual([
    20, 7,
  ])
  expect(await queue.status()).toMatchObject({ queued: 0, lastError: undefined, installationId: 'an-installation' })
})

test('a tenth of the requests that went well is sent, and the export has them all, but none of another account', async () => {
  const { startQueue, arrived, signIn, services, clock } = await aReporter()
  const queue = startQueue()
  for (let count = 0; count < 300; count++) {
    queue.record({ event_name: 'network.request.result', result: 'success', request_id: `request-${count}` })
  }
  queue.record({ event_name: 'app.start' }, '')
  await queue.flush()
  // About 30 of 300 are expected. With a precision of 0.5 the difference may be up to 0.158, so
  // anything from 15 to 45 passes.
  expect(arrived().filter(event => event.sampling_probability === 0.1).length / 100).toBeCloseTo(0.3, 0.5)
  // The 300 requests and the one event without an account: sampling thins out the upload, not the
  // export.
  expect((await queue.exportCurrent()).events).toHaveLength(301)

  await signIn(services.addAccount())
  // The new account sees nobody's event but none of the 300, which belong to the first account.
  expect((await queue.exportCurrent()).events).toMatchObject([{ event_name: 'app.start' }])
  clock.aheadMs = 16 * 60_000
  expect((await queue.exportCurrent()).events).toEqual([])
})

describe('a service that', () => {
  test('finds a batch too large gets its halves, down to the event that it rejects', async () => {
    const { startQueue, arrived, services } = await aReporter()
    const queue = startQueue()
    const [, ...rest] = recordSome(queue, 4)
    // Three refusals are used up by the batch of four, its first half of two, and then the first
    // event alone. That one can't be halved again and is rejected, while the other three go
    // through.
    services.faults.next(batches, faults.answerWith(413), 3)
    await queue.flush()
    expect(arrived().map(event => event.event_id)).toEqual(rest)
    expect(await queue.status()).toMatchObject({ queued: 0, lastError: 'EVENTS_REJECTED' })
  })

  test('answers for some events gets the others again', async () => {
    const { startQueue, arrived, services, folder } = await aReporter()
    const queue = startQueue()
    const ids = recordSome(queue, 4)
    // One event accepted, one rejected and two left without an answer.
    services.faults.next(batches, ack(ids.slice(0, 1), ids.slice(1, 2)))
    await queue.flush()
    // The two answered events are in the history under a partial name, while the rest stay in the
    // queue for the next flush.
    expect(await readdir(join(folder, 'observability/history'))).toEqual([expect.stringContaining('-partial-')])
    await queue.flush()
    expect(arrived().map(event => event.event_id)).toEqual(ids.slice(2))
  })

  test('asks for two minutes is left alone for that account, and for no other', async () => {
    const { startQueue, arrived, services, clock } = await aReporter()
    const queue = startQueue()
    recordSome(queue, 1)
    services.faults.next(batches, faults.answerWith(429, {}, { 'retry-after': '120' }))
    await queue.flush()
    expect((await queue.status()).lastError).toBe('UPLOAD_RATE_LIMITED')
    queue.record({ event_name: 'app.start' }, '')
    // Waking forgets network failures alone, so the pause that the service asked for has to
    // survive this.
    queue.wake()
    clock.aheadMs = 60_000
    await queue.flush()
    expect(arrived()).toMatchObject([{ event_name: 'app.start' }])
    // One second past the two minutes, the account's event may go.
    clock.aheadMs = 121_000
    await queue.flush()
    expect(arrived()).toHaveLength(2)
  })

  test('was out of reach is tried at once when the network is back', async () => {
    const { startQueue, arrived, services } = await aReporter()
    const queue = startQueue()
    await services.stop()
    recordSome(queue, 1)
    await queue.flush()
    await services.resume()
    // Without this, the back-off from the failed flush would still hold the event back.
    queue.wake()
    await queue.flush()
    expect(arrived()).toHaveLength(1)
  })

  test('has no batches gets the metrics as telemetry, and the rest five minutes later', async () => {
    const { startQueue, arrived, services, clock } = await aReporter()
    const queue = startQueue()
    queue.record({ event_name: 'desktop.metric', attributes: { name: 'heartbeat' } })
    recordSome(queue, 1)
    services.faults.next(batches, faults.answerWith(404))
    await queue.flush()
    // The 404 was for one request, so a second flush would deliver the rest if the five-minute
    // pause didn't stop it.
    await queue.flush()
    expect(services.effects('telemetry.stored').length).toBe(1)
    expect(arrived().length).toBe(0)
    clock.aheadMs = 5 * 60_000
    await queue.flush()
    expect(arrived()).toMatchObject([{ event_name: 'runtime.exit' }])
  })

  test("doesn't know the browser's events yet gets them when it does", async () => {
    const { startQueue, arrived, services, clock } = await aReporter()
    const queue = startQueue()
    recordSome(queue, 1, 'browser.tool.result')
    recordSome(queue, 1)
    // With this one answer missing, the browser's event counts as not known yet. It stays behind
    // while the runtime event from the same flush goes out.
    services.faults.next('/api/v1/observability/config', faults.answerWith(404))
    await queue.flush()
    expect(arrived()).toMatchObject([{ event_name: 'runtime.exit' }])
    // They hold up none that came later.
    recordSome(queue, 1)
    await queue.flush()
    expect(arrived()).toHaveLength(2)
    // The uploader puts early files aside for a minute, then tries them again.
    clock.aheadMs = 60_000
    await queue.flush()
    expect(arrived()[2]).toMatchObject({ event_name: 'browser.tool.result', attributes: { dropped_events: 0 } })
  })
})

test("a day's budget outlasts a restart, and ends with the day", async () => {
  const { startQueue, arrived, folder, sealer, clock } = await aReporter()
  // Sets the clock to 01:00 UTC of the next day: at 15:00 it goes 10 hours ahead. The test then
  // can't run across midnight, and another 24 hours land safely inside the following day.
  clock.aheadMs = 25 * hourMs - (Date.now() % (24 * hourMs))
  const day = new Date(clock.now()).toISOString().slice(0, 10)
  // Leaves a hundred bytes of the day's budget, too few for one event. It is written before the
  // queue starts, as if by an earlier run.
  await writeSealedJson(join(folder, 'observability/upload-budget.encrypted'), sealer, { day, bytes: 8 * MiB - 100 })
  const queue = startQueue()
  recordSome(queue, 1)
  await queue.flush()
  expect(arrived()).toEqual([])
  clock.aheadMs += 24 * hourMs
  await queue.flush()
  expect(arrived()).toHaveLength(1)
})

test('a damaged file holds nothing up, and goes after a week', async () => {
  const { startQueue, arrived, folder, clock } = await aReporter()
  const first = startQueue()
  recordSome(first, 1)
  // Closing stores what is still in memory, so there is a file to damage.
  await first.close()
  const queueFolder = join(folder, 'observability/queue')
  for (const name of await readdir(queueFolder)) await writeFile(join(queueFolder, name), 'damaged')

  const queue = startQueue()
  recordSome(queue, 1)
  await queue.flush()
  expect(arrived().length).toBe(1)
  expect((await queue.status()).lastError).toBe('LOCAL_STORAGE_UNAVAILABLE')
  // A flush persists first, and that prunes old files even when nothing is waiting.
  clock.aheadMs = 8 * 24 * hourMs
  await queue.flush()
  expect(await readdir(queueFolder)).toEqual([])
})

test('a flood keeps to the limit of memory, at the cost of anything but errors', async () => {
  const { startQueue, services } = await aReporter()
  const queue = startQueue()
  await services.stop()
  const error = { event_name: 'client.error', event_id: newId(), level: 'error', error_code: 'FAILED' } as const
  // Recorded first, so it would be the first to go if age alone decided.
  queue.record(error)
  recordSome(queue, 1500)
  // Of 1501 events 1000 are kept, which leaves 501 dropped. Recording is synchronous, so no file
  // can be written in the middle of the flood.
  expect(await queue.status()).toMatchObject({ queued: 1000, dropped: 501 })
  expect(queue.isPending(queue.owner(), error.event_id)).toBe(true)
})

test('through outages, refusals, lost answers, kills and switches, what was stored arrives once, under its account', async () => {
  const { startQueue, arrived, services, signIn, clock, sealer } = await aReporter()
  // A fixed seed gives the same order of mishaps and the same numbers of events on each run.
  const random = seededRandom(7)
  const accounts = [services.trial, services.addAccount()]
  const stored = new Map<string, number | undefined>()
  let queue = startQueue()
  // Reversing in place keeps the signed-in account at the front, which the bookkeeping in the loop
  // relies on.
  const switchAccount = () => signIn(accounts.reverse()[0])
  // Disturbs the queue while a request has reached the service but its answer is held back, so the
  // answer meets a changed account or a closed queue.
  async function whileUploading(disturb: () => Promise<unknown>) {
    const upload = services.hold(batches)
    const flushed = queue.flush()
    await upload.arrived
    await disturb()
    upload.release()
    await flushed
  }
  const mishaps = [
    () => services.faults.next(anyUpload, faults.dropRequest()),
    () => services.faults.next(anyUpload, faults.loseAnswer()),
    () => services.faults.next(anyUpload, faults.answerWith(429)),
    () => services.faults.next(anyUpload, faults.answerWith(413)),
    () => services.faults.next(anyUpload, faults.answerWith(200, 'not JSON')),
    () => services.faults.next(anyUpload, ack([])),
    () => whileUploading(switchAccount),
    () =>
      whileUploading(async () => {
        // As after a kill, this queue hears no answer and writes nothing more.
        const { encrypt } = sealer
        // Closing ends with a persist, which must fail here or it would store more than a killed
        // process could. Encryption works again before the next queue starts.
        sealer.encrypt = () => Promise.reject(new Error('killed'))
        await queue.close()
        sealer.encrypt = encrypt
        queue = startQueue()
      }),
  ]
  // Eight mishaps, three times over, make 24 rounds in shuffled order.
  for (const mishap of [...mishaps, ...mishaps, ...mishaps].sort(() => random() - 0.5)) {
    for (const id of recordSome(queue, 2 + Math.floor(random() * 20))) stored.set(id, accounts[0]?.id)
    // Events still in memory are lost in a kill, so they must be on disk before the mishap for the
    // final comparison to hold.
    await queue.persist()
    await mishap()
    await queue.flush()
    services.faults.clear()
    clock.aheadMs += hourMs
  }
  // A round sends files of the current account and nobody's, so the accounts take turns until both
  // are empty.
  await vi.waitFor(async () => {
    await switchAccount()
    await queue.flush()
    expect((await queue.status()).queued).toBe(0)
  }, 20_000)
  // Pairs of event and account are compared as whole sorted lists, so a missing event, a second
  // arrival or a wrong account each fails.
  expect(
    arrived()
      .map(event => [event.event_id, event.accountId])
      .sort(),
  ).toEqual([...stored].sort())
})

describe('a report', () => {
  test('of an error carries its code and not its words, and is told how far it has come', async () => {
    const { startQueue, arrived, services, clock, account } = await aReporter()
    const reports = new ErrorReports(startQueue(), clock)
    const report = { id: newId(), message: '读取 weights.csv 时 MODEL_TIMEOUT', conversationId: 'c-1' }
    services.faults.next(batches, faults.answerWith(503))
    expect(await reports.reportError(report)).toEqual({ id: report.id, status: 'queued' })
    clock.aheadMs = 10_000
    // The repeated id adds no second event. The call flushes again and reports how the first one
    // fared.
    expect(await reports.reportError(report)).toEqual({ id: report.id, status: 'sent' })
    expect(arrived()).toMatchObject([{ report_id: report.id, error_code: 'MODEL_TIMEOUT', level: 'error' }])
    expect(JSON.stringify(arrived())).not.toContain('weights')
    expect(reports.recent()).toMatchObject([{ id: report.id, code: 'MODEL_TIMEOUT' }])

    await account.logout()
    expect(reports.recent()).toEqual([])
    // An empty message is valid, so the failure further down comes from the id.
    expect((await reports.reportError({ id: newId(), message: '' })).status).toBe('sent')
    expect(arrived()[1]).toMatchObject({ event_name: 'client.error', accountId: undefined })
    expect(await failureOf(reports.reportError({ id: 'x', message: '' }))).toMatch(/^INVALID_ERROR_REPORT/)
  })

  test('by hand fails when it is rejected or could not be stored', async () => {
    const { startQueue, services, clock, sealer } = await aReporter()
    const reports = new ErrorReports(startQueue(), clock)
    expect((await reports.createReport()).status).toBe('sent')
    services.faults.next(batches, faults.answerWith(422))
    // The service's refusal of a lone event becomes an error here, where an error report would
    // return it as a status.
    expect(await failureOf(reports.createReport())).toMatch(/^DIAGNOSTIC_REPORT_REJECTED/)
    // Nothing can be written now, so the event stays in memory, which is how the report notices.
    sealer.encrypt = () => Promise.reject(new Error('The disk is full'))
    expect(await failureOf(reports.createReport())).toMatch(/^LOCAL_STORAGE_UNAVAILABLE/)
  })
})

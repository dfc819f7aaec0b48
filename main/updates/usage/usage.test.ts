/*
 * Tests what is reported about use: telemetry events, activities, the classification of requests,
 * and the reading of conversations. The telemetry and activity tests run the real queue and
 * tracker against a reporter fixture and look at what arrives at its services. The classifiers are
 * checked by tables of requests, and the reading tracker runs on fake timers with a window state
 * that the test changes in place.
 */
import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { writeSealedJson } from '../../../lib/files/sealed-store.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import { faults } from '../../../tests/support/services.ts'
import { hex32 } from '../../account/account.fixture.ts'
import { aReporter, hourMs } from '../reporting.fixture.ts'
import { ActivityTracker } from './activity-tracker.ts'
import { classifyActivityRequest, classifyWorkbenchRequest } from './classify-activity.ts'
import { startReadingTracker } from './reading-tracker.ts'
import { accountFile } from './stored-events.ts'
import { TelemetryQueue } from './telemetry-queue.ts'

describe('telemetry', () => {
  // The queue shares its folder, clock and account with the reporter, so a test can place an older
  // file where the queue will look for it. `sentNames` flushes first, and therefore shows what has
  // arrived by then.
  async function aTelemetryQueue() {
    const reporter = await aReporter()
    const telemetry = new TelemetryQueue({ ...reporter.ground, root: reporter.folder, sink: reporter.startQueue() })
    onTestFinished(() => telemetry.close())
    async function sentNames() {
      await telemetry.flush()
      return reporter.arrived().map(event => event.attributes.name)
    }
    return { ...reporter, telemetry, sentNames, olderFile: accountFile(reporter.folder, reporter.account.accountKey()) }
  }

  // Both `m-1` calls get the same id and count once. The Chinese id fails the field's pattern and
  // is dropped, which leaves `message_sent` without its required field. The last two lack
  // `error_code` and `tool_type`. `session_started` comes from the import, which runs even when
  // there is no older file.
  test('sends a fact once, and no event that lacks its meaning', async () => {
    const { telemetry, sentNames } = await aTelemetryQueue()
    telemetry.record({ name: 'message_sent', conversation_id: 'c-1' }, 'm-1')
    telemetry.record({ name: 'message_sent', conversation_id: 'c-1' }, 'm-1')
    telemetry.record({ name: 'message_sent', conversation_id: '小鼠' })
    telemetry.record({ name: 'turn_failed', conversation_id: 'c-1' })
    telemetry.record({ name: 'tool_completed' })
    expect(await sentNames()).toEqual(['session_started', 'message_sent'])
  })

  test("takes over an older version's file, with the events' own times", async () => {
    const { telemetry, sentNames, olderFile, sealer, account, arrived } = await aTelemetryQueue()
    const stored = (hoursAgo: number) => ({
      name: 'heartbeat',
      event_id: newId(),
      session_id: newId(),
      app_version: '0.0.9',
      platform: 'linux',
      occurred_at: new Date(Date.now() - hoursAgo * hourMs).toISOString(),
    })
    const recent = stored(1)
    // Just the middle event survives: 200 hours is more than a week (168 hours), and the last one
    // lies an hour in the future.
    const events = [stored(200), recent, stored(-1)]
    await writeSealedJson(olderFile, sealer, { schema: 1, owner: account.accountKey(), events, seen: [] })
    telemetry.record({ name: 'cloud_upload_completed' })
    expect(await sentNames()).toEqual(['heartbeat', 'session_started', 'cloud_upload_completed'])
    expect(arrived()[0]).toMatchObject({ occurred_at: recent.occurred_at, account_session_id: recent.session_id })
    expect(existsSync(olderFile)).toBe(false)
  })

  // The first heartbeat is lost with the failed import. Eight days later the damaged file no
  // longer holds anything up, so the second heartbeat follows `session_started`.
  test("waits for an older file that can't be read until it is a week old", async () => {
    const { telemetry, sentNames, olderFile, clock } = await aTelemetryQueue()
    await writeFile(olderFile, 'damaged')
    telemetry.record({ name: 'heartbeat' })
    expect(await sentNames()).toEqual([])
    clock.aheadMs = 8 * 24 * hourMs
    telemetry.record({ name: 'heartbeat' })
    expect(await sentNames()).toEqual(['session_started', 'heartbeat'])
  })
})

test('activities wait in their own account’s file, the latest 200, each once', async () => {
  const { ground, folder, services, account, signIn } = await aReporter()
  const start = () => {
    const tracker = new ActivityTracker({ ...ground, root: folder, version: '0.1.0', platform: 'linux' })
    onTestFinished(() => tracker.close())
    return tracker
  }
  const first = start()
  const owner = account.accountKey()
  // During the outage nothing can be delivered, so the activities have to wait in the file.
  const endOutage = services.faults.always(/activity-events/, faults.answerWith(503))
  // These are `run-0` to `run-200`, one more than the file keeps, so `run-0` is the one to go. The
  // next line repeats `run-200`, which must not push out another.
  await Promise.all(Array.from({ length: 201 }, (_, index) => first.record('plan_run', owner, `run-${index}`)))
  await first.record('plan_run', owner, 'run-200')
  // A reading of 9.9 seconds is too short to count. If it were stored, it would take one of the
  // 200 places and `run-1` would be missing below.
  await first.record('conversation_read', owner, 'c-1', 9900)
  endOutage()
  // Another account is signed in now. Neither the late activity of the first owner nor those in
  // its file may be sent under this one.
  await signIn(services.addAccount())
  await first.record('plan_run', owner, 'late')
  await first.flush()
  expect(services.effects('activity.stored')).toEqual([])

  await signIn()
  // A new tracker has nothing in memory, so what it sends must come from the file.
  const second = start()
  for (let round = 0; round < 3; round++) await second.flush()
  expect(services.effects('activity.stored')).toMatchObject(
    Array.from({ length: 200 }, (_, index) => ({
      accountId: services.trial.id,
      detail: { operation_id: `run-${index + 1}` },
    })),
  )
  expect(services.refusedReports()).toEqual([])
})

// A path alone doesn't decide: the same `/plans/v1/plans` counts for a plain body, but not for an
// agent's request, an internal one or a rejected answer. The same requests sent as GET count as
// nothing.
test.each([
  ['/api/v1/collaboration/research-groups/g/messages?x=1', {}, {}, 'collaboration_message'],
  [`/v1/drive/uploads/${hex32}/complete`, undefined, {}, 'file_upload'],
  ['/plans/v1/plans', {}, {}, 'plan_created'],
  ['/plans/v1/plans', { initiator: 'agent' }, {}, undefined],
  ['/plans/v1/plans', { internalControl: true }, {}, undefined],
  ['/plans/v1/plans', {}, { status: 'rejected' }, undefined],
  ['/plans/v1/plans/all/runs', {}, {}, undefined],
  ['/cloud-computers/v1/computers/c/operations', { kind: 'project.create' }, {}, 'project_created'],
  ['/mobile-control/v2/nodes/n/operations', { kind: 'session.stop' }, {}, undefined],
])('POST %s with %j, answered %j, counts as %s', (path, body, response, action) => {
  expect(classifyActivityRequest(path, 'POST', body, response)).toBe(action)
  expect(classifyActivityRequest(path, 'GET', body, response)).toBeUndefined()
})

test.each([
  [
    { kind: 'homeSubmit', key: 'k' },
    { action: 'agent_message', key: 'k' },
  ],
  [{ kind: 'composer', operation: { type: 'sendNow' } }, { action: 'agent_message' }],
  [{ kind: 'composer', operation: { type: 'remove' } }, undefined],
  [{ kind: 'asyncAnswer', operation: 'submit', key: 'a-question' }, { action: 'agent_message' }],
])('the workbench request %j counts as %j', (request, expected) => {
  expect(classifyWorkbenchRequest(request)).toEqual(expected)
})

test('a conversation counts as read once, after ten seconds in the foreground', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const window = { phase: 'running' as const, visible: true, minimized: false, focused: true }
  const record = vi.fn()
  const registerHandler = vi.fn()
  const startupTimers = new Timers()
  const account = { generation: 1, accountKey: () => 'anna' }
  const presence = { presence: () => window }
  startReadingTracker({ registerHandler, startupTimers, presence, account, activity: { record } })
  const show = (id: string, revision = 1) => registerHandler.mock.calls[0]?.[1]({ id, visible: true, revision })
  const read = newId()
  const left = newId()

  // `left` is replaced after one second, so it must never be recorded.
  show(left)
  window.focused = false
  vi.advanceTimersByTime(1000)
  // With a revision below the one already shown, this message is out of date and must not start a
  // reading.
  show(newId(), 0)
  // The page speaks of its new focus before the shell has noticed it.
  show(read)
  window.focused = true
  // Nine seconds are one short of the threshold. The following thirty pass it with plenty to
  // spare, yet the reading is recorded once, with exactly 10,000 ms.
  vi.advanceTimersByTime(9000)
  expect(record).not.toHaveBeenCalled()
  vi.advanceTimersByTime(30_000)
  startupTimers.close()
  expect(record.mock.calls).toEqual([['conversation_read', 'anna', read, 10_000]])
})

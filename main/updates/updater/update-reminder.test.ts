/*
 * Checks how often and under which conditions the reminder asks, using a clock and a presence flag
 * that the test sets by hand. Each call of start makes a new reminder on the same file, which
 * plays a restart, and the times found in that file when the question appears serve as the record
 * of reminders.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { UpdateState } from '../../../common/updates/index.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { UpdateReminder, updateReminderIntervalMs } from './update-reminder.ts'

const ready: UpdateState = { phase: 'ready', message: '', version: '2.0.0' }

async function aUser() {
  const file = join(await temporaryFolder(), 'update-reminder.json')
  // Ten intervals, 216,000,000 ms, leave room to set the clock back later.
  const user = { now: 10 * updateReminderIntervalMs, isThere: true, open: vi.fn(), storedWhenAsked: [] as number[] }
  async function show() {
    // Reading the file from inside the question proves that the time is stored before the user is
    // asked; with no file yet, this would throw.
    user.storedWhenAsked.push(JSON.parse(await readFile(file, 'utf8')).shownAt)
    // The user accepts the first reminder and declines the rest, hence the single call of open.
    return user.storedWhenAsked.length === 1
  }
  const start = () =>
    new UpdateReminder({ file, clock: { now: () => user.now }, eligible: () => user.isThere, show, open: user.open })
  return { user, start }
}

test('the user is reminded once in six hours, also across restarts, and only while there and of a found update', async () => {
  const { user, start } = await aUser()
  const reminder = start()
  user.isThere = false
  await reminder.tick(ready)
  user.isThere = true
  await reminder.tick({ ...ready, phase: 'installing' })
  expect(user.storedWhenAsked).toEqual([])

  const first = user.now
  // The second tick arrives while the first is still busy and is dropped.
  await Promise.all([reminder.tick(ready), reminder.tick(ready)])
  // One millisecond short of six hours isn't due yet, and the full interval is.
  user.now += updateReminderIntervalMs - 1
  await start().tick(ready)
  user.now++
  await start().tick(ready)

  expect(user.storedWhenAsked).toEqual([first, user.now])
  expect(user.open).toHaveBeenCalledOnce()
})

test('a clock that was set back delays the next reminder by six hours and no more', async () => {
  const { user, start } = await aUser()
  await start().tick(ready)
  // The stored 216,000,000 lies ahead of 0, so it is replaced by 0 without a question. From there
  // the normal interval of 21,600,000 ms has to pass.
  user.now = 0
  await start().tick(ready)
  user.now = updateReminderIntervalMs
  await start().tick(ready)

  expect(user.storedWhenAsked).toEqual([10 * updateReminderIntervalMs, updateReminderIntervalMs])
})

/*
 * Exercises the lock between processes on real files: when a lock left behind may be taken over,
 * who may release it, and what happens on a full disk. Locks are written by hand with a chosen
 * age, or taken twice by this process, which counts as a living holder.
 */
import { spawnSync } from 'node:child_process'
import { readdir, utimes, writeFile } from 'node:fs/promises'
import { uptime } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { smallDisk } from '../../tests/support/machine/small-disk.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { takeLock } from './component-lock.ts'

// The columns are the lock's text, its age in seconds, and whether it can be taken. A negative age
// lies in the future: -3600 is as far from now as 3600, beyond the minute that an unreadable lock
// is honoured.
test.each([
  ['a process that has ended', JSON.stringify({ pid: spawnSync('true').pid }), 0, true],
  ['a living process, however long ago', JSON.stringify({ pid: process.ppid }), uptime() / 2, false],
  ['a living process, before the computer started', JSON.stringify({ pid: process.ppid }), uptime() + 3600, true],
  ['nobody, a moment ago', '', 0, false],
  ['nobody, long ago', '', 3600, true],
  ['nobody, before the clock was set back', '', -3600, true],
])('a lock that names %s', async (_, text, ageSeconds, isTaken) => {
  const path = join(await temporaryFolder(), 'install.lock')
  const writtenAt = Date.now() / 1000 - ageSeconds
  await writeFile(path, text)
  await utimes(path, writtenAt, writtenAt)
  expect(Boolean(await takeLock(path))).toBe(isTaken)
})

test('the next one waits for the release, and a second release does not take its lock away', async () => {
  const folder = await temporaryFolder()
  const path = join(folder, 'install.lock')
  const releaseFirst = await takeLock(path)
  const second = takeLock(path, { waitMs: 60_000 })
  await releaseFirst?.()
  const releaseSecond = await second
  // Both locks name this process, and only their tokens differ. That difference keeps the late
  // release from deleting the second lock.
  await releaseFirst?.()
  expect(await takeLock(path)).toBeUndefined()
  await releaseSecond?.()
  expect(await readdir(folder)).toEqual([])
})

test('a full disk has a lock for whoever wants to remove a component', async context => {
  const { folder, fill } = await smallDisk(context)
  const path = join(folder, 'install.lock')
  await fill()
  // The lock is an empty file here. It names nobody, yet it is younger than a minute, so the next
  // attempt is turned away.
  const release = await takeLock(path)
  expect(await takeLock(path)).toBeUndefined()
  await release?.()
  expect(await readdir(folder)).toEqual(['filler'])
})

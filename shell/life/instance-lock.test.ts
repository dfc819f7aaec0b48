/*
 * These tests take the lock on real temporary folders, mostly with the real system's own way of
 * locking. They check that there is one holder among rivals, that a dead holder leaves nothing in
 * the way, and that other users are kept out of the socket's folder.
 */
import { spawnSync } from 'node:child_process'
import { chmod, mkdir, readdir, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { takeNamedLock } from '../systems/named-lock.ts'
import { thisSystem } from '../systems/this-system.ts'
import { InstanceLock } from './instance-lock.ts'

async function take(folder: string, system: Parameters<typeof InstanceLock.take>[1] = thisSystem({})) {
  const lock = await InstanceLock.take(folder, system)
  // A test can leave its locks to this, since each one taken is released when the test finishes.
  onTestFinished(() => lock?.release())
  return lock
}

test('a folder has one holder, under whatever name, until it is released', async () => {
  const root = await temporaryFolder()
  const locks = await Promise.all([1, 2, 3].map(() => take(join(root, 'data'))))
  expect(locks.filter(Boolean)).toHaveLength(1)
  // The link is another name for the same folder. `InstanceLock.take` resolves the real path
  // before it locks, so both names meet at one lock.
  await symlink(join(root, 'data'), join(root, 'link'))
  expect(await take(join(root, 'link'))).toBeUndefined()
  expect(await take(join(root, 'other'))).toBeDefined()

  locks.find(Boolean)?.release()
  expect(await take(join(root, 'data'))).toBeDefined()
})

test('of many that find a killed holder’s lock, one gets it, however long the folder’s path', async () => {
  // The name alone has 160 characters, more than a Unix socket address can hold, so the lock can't
  // simply listen on the full path.
  const folder = join(await temporaryFolder(), 'long'.repeat(40))
  await mkdir(join(folder, 'instance-lock'), { recursive: true })
  // SIGKILL gives the child no chance to remove its socket file. It listens on a bare name
  // relative to its working folder, which avoids the length limit.
  const listenAndDie = `require('node:net').createServer().listen('dead', () => process.kill(process.pid, 'SIGKILL'))`
  spawnSync(process.execPath, ['-e', listenAndDie], { cwd: join(folder, 'instance-lock') })
  expect(await readdir(join(folder, 'instance-lock'))).toEqual(['dead'])

  const locks = await Promise.all(Array.from({ length: 20 }, () => take(folder)))
  expect(locks.filter(Boolean)).toHaveLength(1)
  // The rivals must also clear up after themselves: nothing but the lock's folder may remain.
  expect(await readdir(folder)).toEqual(['instance-lock'])
})

test('the holder’s socket lies in a folder that no other user can enter', async () => {
  const folder = await temporaryFolder()
  // Opens the outer folder to others on purpose, so that the 0o700 found below must come from the
  // lock's own folder.
  await chmod(folder, 0o755)
  await take(folder)
  const lock = join(folder, 'instance-lock')
  expect((await stat(lock)).mode & 0o777).toBe(0o700)
  expect((await readdir(lock, { withFileTypes: true })).map(entry => entry.isSocket())).toEqual([true])
})

test('where the lock lies outside the folder, the socket file of a dead holder is no obstacle', async () => {
  const folder = await temporaryFolder()
  const address = join(folder, 'lock')
  const system = { takeLock: () => takeNamedLock(folder, () => address) }
  // An empty plain file takes the place of the dead holder's socket: the address is occupied, but
  // nobody listens there.
  await writeFile(address, '')
  expect(await take(folder, system)).toBeDefined()
  expect(await take(folder, system)).toBeUndefined()
})

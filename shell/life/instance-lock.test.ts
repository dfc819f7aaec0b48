import { symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { thisSystem } from '../systems/this-system.ts'
import { InstanceLock } from './instance-lock.ts'

async function take(folder: string, system: Parameters<typeof InstanceLock.take>[1] = thisSystem({})) {
  const lock = await InstanceLock.take(folder, system)
  onTestFinished(() => lock?.release())
  return lock
}

test('a folder has one holder, under whatever name, until it is released', async () => {
  const root = await temporaryFolder()
  const locks = await Promise.all([1, 2, 3].map(() => take(join(root, 'data'))))
  expect(locks.filter(Boolean)).toHaveLength(1)
  await symlink(join(root, 'data'), join(root, 'link'))
  expect(await take(join(root, 'link'))).toBeUndefined()
  expect(await take(join(root, 'other'))).toBeDefined()

  locks.find(Boolean)?.release()
  expect(await take(join(root, 'data'))).toBeDefined()
})

test('the socket file of a dead holder is no obstacle', async () => {
  const folder = await temporaryFolder()
  const system = { lockAddress: () => join(folder, 'lock') }
  await writeFile(system.lockAddress(), '')
  expect(await take(folder, system)).toBeDefined()
  expect(await take(folder, system)).toBeUndefined()
})

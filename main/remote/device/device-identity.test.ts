/*
 * Checks, on real files in temporary folders, how DeviceIdentity picks its first name, guards
 * renames by revision and treats a file that it can't use.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { DeviceIdentity } from './device-identity.ts'

const aPath = async () => join(await temporaryFolder(), 'device-identity.json')

// The suffix goes whatever its case, 45 letters are cut to 40, and a name that fails validation
// gives way to the default.
test.each([
  ['Lab-Mac.LOCAL', 'Lab-Mac'],
  ['a'.repeat(45), 'a'.repeat(40)],
  ['\u0001', '我的电脑'],
])('the host %j is called %s', async (hostName, name) => {
  expect(await new DeviceIdentity(await aPath(), hostName).read()).toMatchObject({ name, revision: 0 })
})

test('a rename names the revision that it saw, and outlasts a restart', async () => {
  const path = await aPath()
  const identity = new DeviceIdentity(path, 'lab')
  const first = await identity.read()
  // Equal to the current name once validated, so the revision stays 0 and the next rename may
  // still name 0.
  expect(await identity.rename(' lab ', 0)).toEqual(first)
  await identity.rename('细胞房', 0)
  await expect(identity.rename('办公室', 0)).rejects.toMatchObject({ code: 'SETTINGS_CONFLICT' })
  expect(await new DeviceIdentity(path, 'other').read()).toEqual({ id: first.id, name: '细胞房', revision: 1 })
})

// The first text isn't JSON; the second is, but its id doesn't have 36 characters.
test.each(['', '{"id":"x","name":"lab","revision":0}'])('the file %j is neither used nor replaced', async text => {
  const path = await aPath()
  await writeFile(path, text)
  await expect(new DeviceIdentity(path, 'lab').read()).rejects.toMatchObject({ code: 'DEVICE_IDENTITY_UNAVAILABLE' })
  expect(await readFile(path, 'utf8')).toBe(text)
})

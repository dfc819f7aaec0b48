/*
 * Runs the real `createSystem` on the Linux system, given a search path of one temporary folder
 * with a script named `xdg-open` in it. The script logs its arguments, so a test reads back what
 * reached the opener, and its exit code plays success or failure. The trash is led into a
 * temporary data folder in the same way.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { Linux } from '../systems/linux/linux.ts'
import { createSystem } from './system.ts'

async function aDesktop({ exitCode = 0 } = {}) {
  const folder = await temporaryFolder()
  // `$#` is the count of arguments, so a path that was split at its space would be logged as `2:`
  // or more. `$0.log` puts the log beside the script.
  await writeFile(join(folder, 'xdg-open'), `#!/bin/sh\necho "$#:$1" >> "$0.log"\nexit ${exitCode}\n`, { mode: 0o700 })
  const system = createSystem(new Linux({ PATH: folder, DBUS_SESSION_BUS_ADDRESS: 'none' }))
  return {
    folder,
    system,
    opened: async () => (await readFile(join(folder, 'xdg-open.log'), 'utf8')).trim().split('\n'),
  }
}

test('addresses and paths reach the opener as one argument each', async () => {
  const { folder, system, opened } = await aDesktop()
  const file = join(folder, '-a $(b).txt')
  await writeFile(file, '')
  await system.openExternal('HTTPS://example.org/a b?c=1&d=;')
  await system.openPath(file)
  await system.showInFolder(file)
  expect(await opened()).toEqual(['1:https://example.org/a%20b?c=1&d=;', `1:${file}`, `1:${folder}`])
})

test.each(['file:///etc/hostname', 'javascript:1', '--help'])('%s is not opened', async url => {
  const { system } = await aDesktop()
  await expect(system.openExternal(url)).rejects.toThrow()
})

test('a missing file and a refusing opener are failures', async () => {
  const { folder, system } = await aDesktop({ exitCode: 3 })
  await expect(system.openPath(folder)).rejects.toThrow('code 3')
  // The methods are called without their object, which works because they reach the system through
  // a closure and not through `this`. `ENOENT` instead of `code 3` shows that the opener wasn't
  // run.
  for (const action of [system.openPath, system.showInFolder, system.moveToTrash]) {
    await expect(action(join(folder, 'missing'))).rejects.toThrow('ENOENT')
  }
})

test('the trash takes the named file, even when its name is a pattern', async () => {
  const { system } = await aDesktop()
  const folder = await temporaryFolder()
  const dataHome = await temporaryFolder()
  vi.stubEnv('XDG_DATA_HOME', dataHome)
  onTestFinished(() => void vi.unstubAllEnvs())
  // Taken as a pattern, `*.txt` would match both files.
  for (const name of ['*.txt', 'kept.txt']) await writeFile(join(folder, name), name)
  await system.moveToTrash(join(folder, '*.txt'))
  expect(await readdir(folder)).toEqual(['kept.txt'])
  expect(await readdir(join(dataHome, 'Trash/files'))).toHaveLength(1)
})

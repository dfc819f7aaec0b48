import { mkdir, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { FakeShell } from '../../shell/fake-shell.fixture.ts'
import { createDesktopCore } from '../core/index.ts'

/** A core on the fake shell, and in the folder the least that an installation has: ready for `startDesktop`. */
export async function anInstalledDesktop(folder: string, shell = new FakeShell()) {
  const paths = {
    userData: join(folder, 'data'),
    code: join(folder, 'main'),
    renderer: join(folder, 'renderer'),
    resources: resolve('resources'),
  }
  await mkdir(join(paths.code, 'bridge'), { recursive: true })
  await mkdir(paths.renderer, { recursive: true })
  await writeFile(join(paths.code, 'bridge/window.js'), '')
  await writeFile(
    join(paths.code, 'build-info.json'),
    JSON.stringify({ version: '0.1.0', channel: 'beta', libraryAvailable: true }),
  )
  return { ...createDesktopCore(shell, paths), shell }
}

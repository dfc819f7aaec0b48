/*
 * Copies the built runtime to a folder with an awkward name and runs a session from there, to show
 * that it depends neither on its place nor on programs found through PATH.
 */
import { cp, mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { aSession, picturesOf } from '../tests/support/runtime/index.ts'
import { temporaryFolder } from '../tests/support/temporary-folder.ts'
import { callTool, runCommand } from './tools/tool-calls.fixture.ts'

test('the folder works on its own, wherever it lies and whichever Node stands in PATH', async () => {
  const root = await temporaryFolder()
  // The apostrophe, the space and the non-ASCII letters would each break a path that is quoted or
  // encoded carelessly.
  const installed = join(root, "Lab's 程序")
  const science = join(root, 'science')
  await cp('resources/runtime', installed, { recursive: true })
  await mkdir(science)
  // PATH holds only this `node`, which fails at once, so anything that looked Node up there would
  // fail with it.
  await writeFile(join(science, 'node'), '#!/bin/sh\nexit 1\n', { mode: 0o755 })
  // The program's path becomes `$0`, and `shift` drops the first argument that follows it.
  const launcher = ['/bin/sh', '-c', 'shift; exec "$0" "$@"', join(installed, 'bin', 'virelo-runtime')]
  const session = await aSession({ launcher, env: { PATH: science } })

  const search = { command: 'command -v rg; rg --version', tty: true, wait_ms: 60_000 }
  expect(await callTool(session, 'run_command', search)).toContain(`${installed}/divur-path/rg\nripgrep`)

  await sharp({ create: { width: 4, height: 4, channels: 3, background: 'red' } }).toFile(join(session.folder, 'a.png'))
  await callTool(session, 'view_image', { path: 'a.png' })
  expect(picturesOf(session.model.lastRequest)).toHaveLength(1)

  expect(await runCommand(session, `echo >> "${installed}/bin/virelo-code-host"`)).toContain('Read-only file system')
})

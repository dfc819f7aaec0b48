/*
 * Starts the shell with a browser that is missing or fails in its own way, and checks what the
 * application hears of it. The fake browser is a script called `google-chrome` in a temporary
 * folder, which is the whole PATH. The failure comes out of `whenReady`, and `exit` must still
 * lead to the host's `end`.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { startShell } from '../index.ts'
import type { Ending } from '../life/application-life.ts'
import { example, startUrl } from './running-shell.fixture.ts'

/**
 * Reads calls from descriptor 3 and writes to 4, each message ended by a zero byte. It answers
 * nothing but the version request and exits on `Browser.close`.
 */
const oldChromium = `#!${process.execPath}
  const pipe = new (require('node:net').Socket)({ fd: 3 })
  pipe.on('data', calls => {
    if (calls.includes('Browser.close')) process.exit()
    const id = Number(String(calls).match(/"id":(\\d+),"method":"Browser.getVersion"/)?.[1])
    if (id) require('node:fs').writeSync(4, JSON.stringify({ id, result: { product: 'Chrome/99.0.1' } }) + '\\0')
  })`
/**
 * Of the line `[1:2:FATAL:memory.cc] Out of memory` the error keeps only `Out of memory`; the
 * prefix and the stack line must not appear in it.
 */
const dyingChromium = (line: string) => `#!/bin/sh\necho "${line}" >&2\necho "#0 stack" >&2\nexit 1`
/**
 * Takes in every call without answering. `cat` has a full path because PATH holds only the
 * temporary folder.
 */
const silentChromium = '#!/bin/sh\nexec /bin/cat <&3'

async function startWith(script: string | undefined) {
  const folder = await temporaryFolder()
  if (script) await writeFile(join(folder, 'google-chrome'), script, { mode: 0o700 })
  const ending = deferred<Ending>()
  const host = { env: { PATH: folder }, onEndSignal: () => () => {}, end: ending.resolve }
  return { shell: await startShell({ ...example, userDataFolder: folder }, host), ended: ending.promise }
}

test.each([
  ['is missing', undefined, /^No browser was found .* Install Chromium or Google Chrome \d+ or newer\.$/],
  ['is too old', oldChromium, /^Chrome\/99\.0\.1 is too old\. Install Chromium/],
  ['dies at once', dyingChromium('[1:2:FATAL:memory.cc] Out of memory'), /^Chromium didn't start\. Out of memory$/],
  ['has no sandbox', dyingChromium('[1:2:ERROR:zygote.cc] No usable sandbox! See …'), /install chromium-sandbox$/],
])('when the browser %s, one line says so and the application can still end', async (_name, script, line) => {
  const { shell, ended } = await startWith(script)

  await expect(shell?.app.whenReady()).rejects.toThrow(line)
  // A window can be created even without a browser; only loading a page in it rejects, with the
  // same line.
  const window = shell?.createWindow({ width: 1, height: 1, minWidth: 1, minHeight: 1, preload: '' })
  await expect(window?.load(startUrl)).rejects.toThrow(line)
  shell?.app.exit(1)
  expect(await ended).toMatchObject({ code: 1 })
})

test('a browser that never answers is ended, and the start fails', async () => {
  // Faked before the start, so that the time limit set during it is a fake timer, which
  // `runAllTimers` lets expire at once.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { shell, ended } = await startWith(silentChromium)

  vi.runAllTimers()

  await expect(shell?.app.whenReady()).rejects.toThrow("Chromium didn't start.")
  shell?.app.exit(1)
  await ended
})

/*
 * Builds the macOS form of the system interface: fixed places and measures, a lock held through a
 * named socket, and opening left to the system's own `open` program.
 */
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { takeNamedLock } from './named-lock.ts'
import type { OperatingSystem } from './operating-system.ts'
import { runOpener } from './run-opener.ts'

export function macOs(env: NodeJS.ProcessEnv): OperatingSystem {
  // The name serves twice, for the bundle and the executable in it: `Chromium` in `/Applications`
  // gives `/Applications/Chromium.app/Contents/MacOS/Chromium`.
  const programIn = (folder: string) => (name: string) => join(folder, `${name}.app/Contents/MacOS`, name)
  return {
    appDataFolder: join(homedir(), 'Library/Application Support'),
    chromiumPlaces: ['/Applications', join(homedir(), 'Applications')].flatMap(folder =>
      ['Chromium', 'Google Chrome'].map(programIn(folder)),
    ),
    titleBarSpace: { left: 80, right: 0, height: 28 },
    hasBadge: true,
    // The temporary folder is the user's own here, and short enough for a socket's path.
    takeLock: folder => takeNamedLock(folder, name => join(tmpdir(), `${name}.sock`)),
    open: target => runOpener('/usr/bin/open', [target], env),
    // With `-R`, Finder reveals the item instead of opening it.
    showInFolder: path => runOpener('/usr/bin/open', ['-R', path], env),
  }
}

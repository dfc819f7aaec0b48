import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { takeNamedLock } from './named-lock.ts'
import type { OperatingSystem } from './operating-system.ts'
import { runOpener } from './run-opener.ts'

export function windows(env: NodeJS.ProcessEnv): OperatingSystem {
  const programFolders = [env.LOCALAPPDATA, env.ProgramFiles, env['ProgramFiles(x86)']].flatMap(folder => folder ?? [])
  const systemRoot = env.SystemRoot ?? 'C:\\Windows'
  return {
    appDataFolder: env.APPDATA ?? join(homedir(), 'AppData/Roaming'),
    chromiumPlaces: programFolders.flatMap(folder =>
      ['Chromium', 'Google/Chrome'].map(name => join(folder, name, 'Application/chrome.exe')),
    ),
    titleBarSpace: { left: 0, right: 138, height: 32 },
    hasBadge: true,
    takeLock: folder => takeNamedLock(folder, name => `\\\\.\\pipe\\${name}`),
    // Not `start`: a command interpreter would read characters such as `&` in the target.
    open: target => runOpener(join(systemRoot, 'System32/rundll32.exe'), ['url.dll,FileProtocolHandler', target], env),
    async showInFolder(path) {
      // Explorer wants the quotes around the path alone, and exits with 1 even when all went well.
      const options = { env, detached: true, stdio: 'ignore', windowsVerbatimArguments: true } as const
      const explorer = spawn(join(systemRoot, 'explorer.exe'), [`/select,"${path}"`], options)
      explorer.unref()
      await once(explorer, 'spawn')
    },
  }
}

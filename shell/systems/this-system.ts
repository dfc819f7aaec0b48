/*
 * Picks the implementation of the system interface by `process.platform` and builds a new one at
 * each call; whatever is neither macOS nor Windows counts as Linux.
 */
import { Linux } from './linux/linux.ts'
import { macOs } from './macos.ts'
import type { OperatingSystem } from './operating-system.ts'
import { windows } from './windows.ts'

export function thisSystem(env: NodeJS.ProcessEnv): OperatingSystem {
  if (process.platform === 'darwin') return macOs(env)
  if (process.platform === 'win32') return windows(env)
  return new Linux(env)
}

/** Where this system keeps each application's user-data folder. */
export function appDataFolder(): string {
  return thisSystem(process.env).appDataFolder
}

/*
 * Makes the core and leaves it to `runApplication` to run the start and deal with its failure.
 */
import type { Shell } from '../../shell/index.ts'
import { type AppPaths, createDesktopCore, runApplication } from '../core/index.ts'
import { startDesktop } from './start-desktop.ts'

export function runDesktop(shell: Shell, paths: AppPaths): Promise<void> {
  const core = createDesktopCore(shell, paths)
  return runApplication(core, () => startDesktop(core))
}

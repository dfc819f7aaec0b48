import type { DesktopCore } from '../desktop-core.ts'
import { reportStartupFailure } from '../log.ts'
import { endWithSystem, handleBeforeQuit, limitShutdown, logShutdownFailure, stopDesktop } from './quit.ts'

/** Ties the application's events to the desktop, then starts it. A start that fails ends in order, asking nobody. */
export async function runApplication(core: DesktopCore, startDesktop: () => Promise<unknown>): Promise<void> {
  const { shell, state, presence } = core
  shell.app.events.on('before-quit', event => handleBeforeQuit(core, event))
  shell.app.events.on('window-all-closed', () => state.quitting || shell.app.quit())
  shell.app.events.on('activate', presence.show)
  // Once this one is quitting, no start opens a window until it has ended.
  shell.app.events.on('second-instance', () => (state.quitting ? limitShutdown(core) : presence.show()))
  shell.power.on('shutdown', event => {
    event.preventDefault()
    void endWithSystem(core)
  })

  try {
    await startDesktop()
  } catch (error) {
    // A quit in the middle of the start takes away what the running step waited for.
    if (state.quitting) return
    reportStartupFailure(error)
    await stopDesktop(core).catch(logShutdownFailure)
    shell.app.exit(1)
  }
}

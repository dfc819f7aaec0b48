/*
 * Builds the object through which the subsystems share state, window, gate and shutdown. The
 * window slot comes first, because the gate, the presence coordinator and the close confirmation
 * are all built on it. The gate also gets the same state object that is returned, so flags set on
 * the core later are the ones it sees.
 */
import { buildEdition } from '../../common/build.ts'
import { type Clock, systemClock } from '../../lib/pure/clock.ts'
import { Timers } from '../../lib/waiting/timers.ts'
import type { Shell } from '../../shell/index.ts'
import type { AppPaths } from './app-paths.ts'
import type { Push, RegisterHandler } from './bridge/channel-types.ts'
import { Gate } from './bridge/gate.ts'
import { DesktopState } from './desktop-state.ts'
import { OrderedShutdown } from './lifecycle/ordered-shutdown.ts'
import { RunningWork } from './lifecycle/running-work.ts'
import { CloseConfirmation } from './window/close-confirmation.ts'
import { PresenceCoordinator } from './window/presence-coordinator.ts'
import { WindowSlot } from './window/window-slot.ts'

/** What is there before the first step of the start, and what every subsystem joins. */
export interface DesktopCore {
  shell: Shell
  paths: AppPaths
  clock: Clock
  state: DesktopState
  mainWindow: WindowSlot
  presence: PresenceCoordinator
  closeConfirmation: CloseConfirmation
  gate: Gate
  registerHandler: RegisterHandler
  push: Push
  runningWork: RunningWork
  shutdown: OrderedShutdown
  startupTimers: Timers
}

/**
 * An edition of undefined falls back to buildEdition, so a caller may pass an optional value
 * straight through.
 */
export function createDesktopCore(shell: Shell, paths: AppPaths, edition = buildEdition): DesktopCore {
  const { messages } = shell
  const clock = systemClock
  const state = new DesktopState()
  const mainWindow = new WindowSlot(messages)
  const gate = new Gate({ messages, mainWindow, state, edition })
  const runningWork = new RunningWork()
  const shutdown = new OrderedShutdown()
  const startupTimers = new Timers()

  // The probe runs when the labels are asked for, not here. Three requests in flight still give
  // one label, and zero gives none.
  runningWork.add('desktop-operation', () => gate.requestsInFlight > 0)
  shutdown.add('timers-and-updater', () => startupTimers.close())

  // registerHandler and push leave their objects here, so both must work without their own object
  // as receiver.
  return {
    shell,
    paths,
    clock,
    state,
    mainWindow,
    presence: new PresenceCoordinator(mainWindow, shell.app.platform),
    closeConfirmation: new CloseConfirmation({ mainWindow, messages, clock }),
    gate,
    registerHandler: gate.registerHandler,
    push: mainWindow.push,
    runningWork,
    shutdown,
    startupTimers,
  }
}

/*
 * Kills a process group, or on Windows a process tree, then polls until its probe finds nothing
 * left to wait for, and throws if that takes too long. The probe sends signal 0, which tests for
 * existence without disturbing the target.
 */
import { execFile } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { linuxProcessIds, readProcessStatus } from '../../lib/linux-processes.ts'
import { fieldsOf } from '../../lib/pure/records.ts'
import { RuntimeTransportError } from './runtime-errors.ts'

const polls = 50
const pollPauseMs = 50

export async function killProcessGroup(leader: number): Promise<void> {
  // A negative id addresses the whole group. If there is no such group, there is nothing to wait
  // for.
  if (signal(-leader, 'SIGKILL') && !(await ends(() => isGroupAlive(leader)))) {
    throw new Error('Virelo process group termination could not be confirmed')
  }
}

export async function killWindowsTree(pid: number): Promise<void> {
  const options = { windowsHide: true, timeout: 10_000 }
  const wasKilled = await promisify(execFile)('taskkill.exe', ['/PID', String(pid), '/T', '/F'], options).then(
    () => true,
    () => !signal(pid, 0),
  )
  if (!wasKilled || !(await ends(() => signal(pid, 0)))) {
    throw new RuntimeTransportError('RUNTIME_STOP_TIMEOUT', 'Runtime process tree did not stop')
  }
}

async function ends(isAlive: () => boolean | Promise<boolean>): Promise<boolean> {
  // Fifty pauses of 50 ms make about 2.5 seconds, plus the time of the probes.
  for (let poll = 0; poll < polls; poll++) {
    if (!(await isAlive())) return true
    await sleep(pollPauseMs)
  }
  return false
}

/** A killed orphan stays in its group until the system collects it, which in a container may never happen. */
async function isGroupAlive(leader: number): Promise<boolean> {
  if (!signal(-leader, 0)) return false
  if (process.platform !== 'linux') return true
  const processes = await Promise.all((await linuxProcessIds()).map(readProcessStatus))
  return processes.some(([state, , group]) => Number(group) === leader && state !== 'Z')
}

/** Returns whether the target exists. */
function signal(target: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(target, name)
  } catch (error) {
    const { code } = fieldsOf(error)
    if (code !== 'ESRCH' && code !== 'EPERM') throw error
    // EPERM means that the target exists but may not be signalled.
    return code === 'EPERM'
  }
}

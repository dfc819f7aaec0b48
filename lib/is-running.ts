import { readFileSync } from 'node:fs'
import { hasErrorCode } from './system-error.ts'

/** In doubt a process counts as running, such as one that belongs to another user. */
export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
  } catch (error) {
    return !hasErrorCode(error, 'ESRCH')
  }
  return !isZombie(pid)
}

/** A process that has ended still takes signals until its parent has asked for its status, which some never do. */
function isZombie(pid: number): boolean {
  try {
    return /^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'))
  } catch {
    // Only Linux has this file.
    return false
  }
}

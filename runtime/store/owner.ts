import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { hasErrorCode } from '../../lib/system-error.ts'

/** Names a process for good: its id alone is given out again, so its start time goes with it. */
export function ownerOf(pid: number): string {
  return `${pid}@${startOf(pid) ?? ''}`
}

/** Where a start time can't be had, the id decides: taking a living owner for dead would give its turn to two. */
export function isAlive(owner: string): boolean {
  const [id, recordedStart] = owner.split('@')
  if (!exists(Number(id))) return false
  const start = startOf(Number(id))
  return !start || !recordedStart || start === recordedStart
}

function exists(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return hasErrorCode(error, 'EPERM')
  }
}

function startOf(pid: number): string | undefined {
  try {
    if (process.platform === 'linux') return startOnLinux(pid)
    if (process.platform === 'win32') return undefined
    // Spelled the same by every runtime, whatever its language and time zone.
    const env = { LC_ALL: 'C', TZ: 'UTC' }
    return execFileSync('/bin/ps', ['-o', 'lstart=', '-p', String(pid)], { encoding: 'utf8', env }).trim()
  } catch {
    // If the process has just ended, the next look finds it gone.
    return undefined
  }
}

function startOnLinux(pid: number): string {
  const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
  // The fields are counted from behind the program's name, which may itself hold blanks and brackets.
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
  const state = fields[0]
  const ticksSinceBoot = fields[19]
  if (state === 'Z') return 'ended, but not yet collected by its parent'
  return `${readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()}+${ticksSinceBoot}`
}

import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { hasErrorCode } from '../../lib/system-error.ts'

/** Names a process for good: its id alone is given out again, so its start time goes with it. */
export function ownerOf(pid: number): string {
  return `${pid}@${startOf(pid)}`
}

export function isAlive(owner: string): boolean {
  const pid = Number.parseInt(owner, 10)
  return exists(pid) && ownerOf(pid) === owner
}

function exists(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return hasErrorCode(error, 'EPERM')
  }
}

function startOf(pid: number): string {
  try {
    if (process.platform === 'linux') return startOnLinux(pid)
    const [program, ...args] =
      process.platform === 'win32'
        ? ['powershell.exe', '-NoProfile', '-Command', `(Get-Process -Id ${pid}).StartTime.ToFileTimeUtc()`]
        : ['/bin/ps', '-o', 'lstart=', '-p', String(pid)]
    return execFileSync(program, args, { encoding: 'utf8', windowsHide: true }).trim()
  } catch {
    // The process ended since it was seen.
    return 'gone'
  }
}

function startOnLinux(pid: number): string {
  const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
  // The fields are counted from behind the program's name, which may itself hold blanks and brackets.
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
  const [state, ticksSinceBoot] = [fields[0], fields[19]]
  if (state === 'Z') return 'gone'
  return `${readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()}+${ticksSinceBoot}`
}

import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { linuxProcessIds, readProcessFile, readProcessStatus } from '../../../lib/linux-processes.ts'
import { MiB } from '../../../lib/pure/sizes.ts'

export interface ProcessEntry {
  pid: number
  parent: number
  /** The session, or the process group where the system doesn't tell the session. */
  session: number
  /** All variables as one text; empty for another user's process. */
  environment: string
}

/** The processes that are alive. One that has ended and only waits for its parent isn't among them. */
export function readProcessTable(): Promise<ProcessEntry[]> {
  return process.platform === 'linux' ? readProc() : askPs()
}

async function readProc(): Promise<ProcessEntry[]> {
  const entries = await Promise.all((await linuxProcessIds()).map(readProcEntry))
  return entries.filter(entry => entry !== undefined)
}

async function readProcEntry(pid: string): Promise<ProcessEntry | undefined> {
  const [state, parent, , session] = await readProcessStatus(pid)
  // Without a state it has ended since the listing.
  if (!state || state === 'Z' || session === '0') return undefined
  const environment = await readProcessFile(pid, 'environ')
  return { pid: Number(pid), parent: Number(parent), session: Number(session), environment }
}

async function askPs(): Promise<ProcessEntry[]> {
  const columns = ['pid', 'ppid', 'pgid', 'stat', 'command'].flatMap(column => ['-o', `${column}=`])
  const { stdout } = await promisify(execFile)('/bin/ps', ['axeww', ...columns], { maxBuffer: 64 * MiB })
  return stdout.split('\n').flatMap(line => {
    const [pid, parent, group, state, ...rest] = line.trim().split(/\s+/)
    if (!state || state.startsWith('Z')) return []
    return { pid: Number(pid), parent: Number(parent), session: Number(group), environment: rest.join(' ') }
  })
}

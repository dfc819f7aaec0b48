import { execFile } from 'node:child_process'
import { readdir } from 'node:fs/promises'
import { promisify } from 'node:util'
import { readProcFile } from '../../../lib/files/read-proc-file.ts'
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
  const pids = (await readdir('/proc')).filter(name => /^\d+$/.test(name))
  const entries = await Promise.all(pids.map(readProcEntry))
  return entries.filter(entry => entry !== undefined)
}

async function readProcEntry(pid: string): Promise<ProcessEntry | undefined> {
  // A process may end between the listing and this read, and then there is nothing to find.
  const read = (name: string) => readProcFile(`/proc/${pid}/${name}`).catch(() => '')
  const stat = await read('stat')
  // The program's name comes first, in brackets, and may itself hold blanks and brackets.
  const [state, parent, , session] = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
  if (!state || state === 'Z' || session === '0') return undefined
  return { pid: Number(pid), parent: Number(parent), session: Number(session), environment: await read('environ') }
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

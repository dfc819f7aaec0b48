import { readdir, readFile } from 'node:fs/promises'

export interface RunningProcess {
  pid: number
  command: string
  kill(signal?: NodeJS.Signals): void
}

/** The processes that have this text in their command line or their environment. Linux only. */
export async function processesNaming(text: string): Promise<RunningProcess[]> {
  const pids = (await readdir('/proc')).map(Number).filter(Number.isInteger)
  const found = await Promise.all(pids.map(pid => findProcess(pid, text)))
  return found.filter(running => running !== undefined)
}

async function findProcess(pid: number, text: string): Promise<RunningProcess | undefined> {
  // A process may end while it is looked at, or be another user's.
  const read = (file: string) => readFile(`/proc/${pid}/${file}`, 'utf8').catch(() => '')
  const [command, environment] = await Promise.all([read('cmdline'), read('environ')])
  if (!command.includes(text) && !environment.includes(text)) return undefined
  return { pid, command: command.replaceAll('\0', ' '), kill: signal => killIfRunning(pid, signal) }
}

function killIfRunning(pid: number, signal: NodeJS.Signals = 'SIGKILL'): void {
  try {
    process.kill(pid, signal)
  } catch {
    // It has ended by itself, which is as good.
  }
}

import { spawn } from 'node:child_process'
import { once } from 'node:events'

interface ConfinedRun {
  /** The packed programs. The command's first word is one of those in its `bin`. */
  programs: string
  /** The only folder that the program can write to. */
  folder: string
  command: string[]
  /** Open files. */
  stdout: number
  stderr: number
}

const systemPaths = ['/usr', '/bin', '/lib', '/lib64', '/etc/alternatives']

/** Runs a program without network or a sight of the user's files, and returns its exit status. The signal kills it. */
export async function runConfined(run: ConfinedRun, signal: AbortSignal): Promise<number | null> {
  signal.throwIfAborted()
  const [name, ...args] = run.command
  const confinement = [
    ['--unshare-all', '--die-with-parent', '--cap-drop', 'ALL'],
    ...systemPaths.map(path => ['--ro-bind-try', path, path]),
    ['--dev', '/dev', '--proc', '/proc', '--remount-ro', '/proc', '--tmpfs', '/tmp'],
    ['--ro-bind', run.programs, '/programs', '--bind', run.folder, '/job', '--chdir', '/job'],
  ]
  const child = spawn('/usr/bin/bwrap', [...confinement.flat(), '--', `/programs/bin/${name}`, ...args], {
    env: { PATH: '/usr/bin:/bin' },
    stdio: ['ignore', run.stdout, run.stderr],
    detached: true,
  })
  // The whole group: in its first moments the inner process doesn't die with its parent yet.
  const kill = () => child.pid && process.kill(-child.pid, 'SIGKILL')
  signal.addEventListener('abort', kill)
  child.once('exit', () => signal.removeEventListener('abort', kill))
  const [status] = await once(child, 'exit')
  return status
}

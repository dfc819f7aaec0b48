import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, rename, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { isInside } from '../../lib/files/walk-inside.ts'
import { type Area, type Confinement, mountsOf } from './confinement.ts'
import { afterMountCheck } from './mount-check.ts'
import { socketFilter } from './socket-filter.ts'

// Not looked up in PATH, which may name a folder that a sandboxed command can write to.
const usualPlaces = ['/usr/bin/bwrap', '/bin/bwrap', '/usr/local/bin/bwrap']
const trialTimeoutMs = 20_000

/** The sandbox of commands on Linux. See README.md. */
export class Bubblewrap {
  private constructor(
    private readonly program: string,
    private readonly filterFile: string,
  ) {}

  /** Throws when it isn't installed, or the system doesn't let it make its namespaces. */
  static async open(home: string): Promise<Bubblewrap> {
    const program = usualPlaces.find(place => existsSync(place))
    const filter = socketFilter(process.arch)
    if (process.platform !== 'linux' || !program || !filter) throw new Error('bubblewrap is not available')
    const sandbox = new Bubblewrap(program, join(home, 'sandbox', 'sockets.bpf'))
    await sandbox.writeFilter(filter)
    const [launcher, ...args] = await sandbox.wrap(['/bin/sh', '-c', ':'], { areas: [], network: false }, '/')
    await promisify(execFile)(launcher, args, { env: {}, timeout: trialTimeoutMs })
    return sandbox
  }

  /** A Unix socket leads out of the sandbox, so only a program that isn't the agent's may have them. */
  async wrap(
    argv: string[],
    confinement: Confinement,
    cwd: string,
    { unixSockets = false } = {},
  ): Promise<[string, ...string[]]> {
    const mounts = mountsOf(confinement).filter(({ path }) => !isInside('/dev', path) && !isInside('/proc', path))
    // Also the read-only ones: swapped for a link, one of them would show a hidden folder.
    const bound = mounts.filter(({ access }) => access !== 'none').map(({ path }) => path)
    const checked = await afterMountCheck(bound, argv)
    const options = [
      ['--unshare-user', '--unshare-pid', '--unshare-ipc', '--die-with-parent', '--cap-drop', 'ALL'],
      confinement.network ? [] : ['--unshare-net'],
      unixSockets ? [] : ['--seccomp', '9'],
      ['--ro-bind', '/', '/'],
      ...(await Promise.all(mounts.map(mountOptionsOf))),
      // Last, so that not even a writable root of "/" brings back the real ones.
      ['--dev', '/dev', '--proc', '/proc'],
      // Root needs no capability to set /proc/sys/kernel/core_pattern, which names a program that the kernel runs.
      ['--remount-ro', '/proc', '--chdir', cwd],
    ]
    // The filter comes through a descriptor, and only a shell can open one for a process in a terminal.
    return ['/bin/sh', '-c', 'exec "$@" 9<"$0"', this.filterFile, this.program, ...options.flat(), '--', ...checked]
  }

  /** Other runtimes of this home write the same file, and may be reading it. */
  private async writeFilter(filter: Buffer): Promise<void> {
    const own = `${this.filterFile}.${process.pid}`
    await mkdir(dirname(own), { recursive: true, mode: 0o700 })
    await writeFile(own, filter, { mode: 0o600 })
    await rename(own, this.filterFile)
  }
}

async function mountOptionsOf({ path, access }: Area): Promise<string[]> {
  if (access !== 'none') return [access === 'write' ? '--bind' : '--ro-bind', path, path]
  const isFolder = (await stat(path)).isDirectory()
  return isFolder ? ['--tmpfs', path, '--remount-ro', path] : ['--ro-bind', '/dev/null', path]
}

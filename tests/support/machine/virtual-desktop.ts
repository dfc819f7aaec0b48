import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { promisify } from 'node:util'

export interface VirtualDesktop {
  /** This process's environment, leading to the virtual desktop and to nothing of the user's own. */
  env: NodeJS.ProcessEnv
  stop(): Promise<void>
}

const noBus = 'unix:path=/dev/null'

/** Without service folders, so that asking for a portal or a tray starts none of this machine's. */
const busConfiguration = (folder: string) => `<busconfig>
  <type>session</type>
  <listen>unix:path=${folder}/bus</listen>
  <policy context="default">
    <allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/>
  </policy>
</busconfig>`

/** Moves the screen's real pointer and presses its real keys. Returns what the tool prints. */
export async function xdotool({ env }: Pick<VirtualDesktop, 'env'>, ...args: (string | number)[]): Promise<string> {
  return (await promisify(execFile)('xdotool', args.map(String), { env })).stdout
}

/** A screen with a window manager, and a message bus if asked for, which then also plays the system's bus. */
export async function startVirtualDesktop({ bus = false } = {}): Promise<VirtualDesktop> {
  const folder = await mkdtemp(join(tmpdir(), 'desktop-'))
  const env = { ...process.env, XDG_CONFIG_HOME: folder, XDG_DATA_HOME: folder } as NodeJS.ProcessEnv
  for (const name of ['WAYLAND_DISPLAY', 'LANG', 'LC_ALL', 'LC_CTYPE']) delete env[name]
  const programs: ChildProcess[] = []

  /** Returns the first line that the program prints, which it does when it is ready. */
  async function start(name: string, ...args: string[]): Promise<string> {
    // It ends with this process, also when that is killed.
    const program = spawn('setpriv', ['--pdeathsig', 'TERM', name, ...args], {
      env,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    await once(program, 'spawn')
    programs.push(program)
    for await (const line of createInterface(program.stdout)) return line
    throw new Error(`${name} ended before it was ready`)
  }

  async function stop(): Promise<void> {
    for (const program of programs.splice(0).reverse()) {
      if (program.kill()) await once(program, 'exit')
    }
    await rm(folder, { recursive: true, force: true })
  }

  try {
    env.DISPLAY = `:${await start('Xvfb', '-displayfd', '1', '-screen', '0', '1440x1000x24', '-nolisten', 'tcp', '-noreset')}`
    // The first key changes the screen's keyboard, and a window manager misses its shortcuts while it takes that in.
    await xdotool({ env }, 'key', 'shift')
    await start('openbox', '--sm-disable', '--startup', 'echo ready')
    const configuration = join(folder, 'bus.conf')
    await writeFile(configuration, busConfiguration(folder))
    const address = bus ? await start('dbus-daemon', `--config-file=${configuration}`, '--print-address') : noBus
    env.DBUS_SESSION_BUS_ADDRESS = address
    env.DBUS_SYSTEM_BUS_ADDRESS = address
    return { env, stop }
  } catch (error) {
    await stop()
    throw error
  }
}

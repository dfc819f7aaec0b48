import { type ChildProcessWithoutNullStreams, execFile, spawn } from 'node:child_process'
import { promisify } from 'node:util'
import { within } from '../../lib/within.ts'
import { RuntimeTransportError } from './runtime-errors.ts'

export interface RuntimeLaunch {
  binary: string
  home: string
  cwd: string
}

const isWindows = process.platform === 'win32'
const graceMs = 2_500
const runtimeCloseWaitMs = isWindows ? 15_000 : 5_000

const runtimeConfigDefaults = [
  'features.plugins=false',
  'features.remote_plugin=false',
  'features.apps=false',
  'analytics.enabled=false',
  'feedback.enabled=false',
  'check_for_update_on_startup=false',
  'otel.exporter="none"',
  'otel.trace_exporter="none"',
  'otel.metrics_exporter="none"',
]

/** No other variable of the desktop reaches the runtime, and through it the agent's commands. */
const inheritedVariables = [
  ...['PATH', 'HOME', 'TMPDIR', 'HTTPS_PROXY', 'HTTP_PROXY', 'ALL_PROXY', 'NO_PROXY'],
  ...['SystemRoot', 'USERPROFILE', 'LOCALAPPDATA', 'APPDATA', 'TEMP', 'TMP', 'COMSPEC', 'PATHEXT'],
]

/** One runtime with whatever it starts: it leads a process group of its own, so that all of them can be ended. */
export class RuntimeProcess {
  readonly child: ChildProcessWithoutNullStreams
  private readonly closed: Promise<unknown>

  constructor({ binary, home, cwd }: RuntimeLaunch) {
    const overrides = [...(isWindows ? ['windows.sandbox="unelevated"'] : []), ...runtimeConfigDefaults]
    const inherited = Object.fromEntries(inheritedVariables.map(name => [name, process.env[name]]))
    this.child = spawn(binary, ['app-server', '--stdio', ...overrides.flatMap(line => ['-c', line])], {
      cwd,
      env: { ...inherited, DIVUR_HOME: home },
      detached: !isWindows,
      windowsHide: true,
    })
    this.closed = new Promise(resolve => this.child.once('close', resolve))
    this.child.stderr.resume()
  }

  async stop(): Promise<void> {
    this.child.stdin.end()
    if (!isWindows) {
      await this.signalTree('SIGTERM')
      await this.closesWithin(graceMs)
    }
    // Also after a leader that went by itself: it may have left children behind.
    await this.signalTree('SIGKILL')
    if (!(await this.closesWithin(runtimeCloseWaitMs))) {
      throw new RuntimeTransportError('RUNTIME_STOP_TIMEOUT', 'Runtime process handles did not close')
    }
  }

  private async signalTree(signal: NodeJS.Signals): Promise<void> {
    const { pid } = this.child
    if (pid === undefined) return
    try {
      if (!isWindows) process.kill(-pid, signal)
      else await promisify(execFile)('taskkill.exe', ['/PID', String(pid), '/T', '/F'], { windowsHide: true })
    } catch {
      // As a rule it is gone already. If it isn't, the wait for its pipes says so.
    }
  }

  private async closesWithin(limitMs: number): Promise<boolean> {
    const closed = this.closed.then(() => true)
    return (await within(limitMs, closed)) ?? false
  }
}

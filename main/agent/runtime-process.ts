import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { within } from '../../lib/waiting/within.ts'
import { killProcessGroup, killWindowsTree } from './kill-process-tree.ts'
import type { RuntimeLaunchConfig } from './launch/override-lines.ts'
import { RuntimeTransportError } from './runtime-errors.ts'

export interface RuntimeLaunch extends Partial<RuntimeLaunchConfig> {
  binary: string
  home: string
  cwd: string
  /** Tools of older threads that must no longer be offered or called. */
  retiredTools?: string[]
}

const isWindows = process.platform === 'win32'
const graceMs = 2_500
const runtimeCloseWaitMs = isWindows ? 15_000 : 5_000
const alwaysRetiredTools = ['vrd_cloud_drive_reference']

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
  'PATH',
  'HOME',
  'TMPDIR',
  'HTTPS_PROXY',
  'HTTP_PROXY',
  'ALL_PROXY',
  'NO_PROXY',
  'SystemRoot',
  'USERPROFILE',
  'LOCALAPPDATA',
  'APPDATA',
  'TEMP',
  'TMP',
  'COMSPEC',
  'PATHEXT',
]

/** One runtime with whatever it starts: it leads a process group of its own, so that all of them can be ended. */
export class RuntimeProcess {
  readonly child: ChildProcessWithoutNullStreams
  private readonly exited: Promise<unknown>
  private readonly closed: Promise<true>

  constructor({ binary, home, cwd, config = [], env, retiredTools = [] }: RuntimeLaunch) {
    const overrides = [...(isWindows ? ['windows.sandbox="unelevated"'] : []), ...config, ...runtimeConfigDefaults]
    this.child = spawn(binary, ['app-server', '--stdio', ...overrides.flatMap(line => ['-c', line])], {
      cwd,
      env: {
        ...Object.fromEntries(inheritedVariables.map(name => [name, process.env[name]])),
        DIVUR_HOME: home,
        ...env,
        VIRELO_RETIRED_DYNAMIC_TOOLS: JSON.stringify([...alwaysRetiredTools, ...retiredTools]),
      },
      detached: !isWindows,
      windowsHide: true,
    })
    this.exited = new Promise(resolve => this.child.once('exit', resolve))
    this.closed = new Promise(resolve => this.child.once('close', () => resolve(true)))
    this.child.stderr.resume()
  }

  async stop(): Promise<void> {
    const { pid } = this.child
    if (pid !== undefined) await (isWindows ? killWindowsTree(pid) : this.endGroup(pid))
    if (!(await within(runtimeCloseWaitMs, this.closed))) {
      throw new RuntimeTransportError('RUNTIME_STOP_TIMEOUT', 'Runtime process handles did not close')
    }
  }

  private async endGroup(pid: number): Promise<void> {
    if (this.child.exitCode === null && this.child.signalCode === null) {
      this.child.stdin.end()
      try {
        process.kill(-pid, 'SIGTERM')
      } catch {
        // What the polite way doesn't reach is killed below.
      }
      await within(graceMs, this.exited)
    }
    // Also after a leader that went by itself: it may have left children behind.
    await killProcessGroup(pid)
  }
}

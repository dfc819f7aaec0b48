import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { dirname } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { runProgram } from '../../../lib/run-program.ts'
import { poll } from '../../../lib/waiting/poll.ts'
import { findPlan } from './install-plan.ts'

interface HelperOptions {
  /** The program, and what comes before the command. */
  commandLine: [string, ...string[]]
  planPath: string
  env?: NodeJS.ProcessEnv
  registrationMs: number
}

const prepareLimitMs = 300_000
const cancelLimitMs = 30_000

/** One transaction's own copy of the program that replaces the application. */
export class UpdateHelper {
  constructor(private readonly options: HelperOptions) {}

  async prepare(): Promise<void> {
    await this.run('prepare', prepareLimitMs)
  }

  async cancel(): Promise<void> {
    await this.run('cancel', cancelLimitMs).catch(() => {
      // Nothing was replaced, and whoever cancels has the failure that matters to report.
    })
  }

  /** Returns once the helper has entered itself in the plan. From then on it waits for this process to end. */
  async start(command: 'install' | 'recover'): Promise<void> {
    const { planPath, env, registrationMs } = this.options
    const child = spawn(...this.invocation(command), {
      cwd: dirname(planPath),
      env,
      detached: true,
      stdio: 'ignore',
      windowsHide: true,
    })
    await once(child, 'spawn')
    child.unref()
    const hasRegistered = async () => (await findPlan(planPath))?.helperPID === child.pid
    await poll(() => child.exitCode !== null || hasRegistered(), { everyMs: 50, limitMs: registrationMs })
    if (await hasRegistered()) return
    // One that is only slow would go on after the user was told that it has failed.
    child.kill('SIGKILL')
    throw new DesktopError('UPDATE_HELPER_FAILED', '安装助手未就绪，应用保持打开。')
  }

  private run(command: string, timeoutMs: number): Promise<string> {
    return runProgram(...this.invocation(command), { timeoutMs, outputLimitBytes: 65_536, env: this.options.env })
  }

  private invocation(command: string): [program: string, args: string[]] {
    const [program, ...leading] = this.options.commandLine
    return [program, [...leading, command, this.options.planPath]]
  }
}

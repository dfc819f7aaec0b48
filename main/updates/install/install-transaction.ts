import { randomBytes } from 'node:crypto'
import { DesktopError } from '../../../common/errors/index.ts'
import { poll } from '../../../lib/waiting/poll.ts'
import type { UpdateRelease } from '../feed/update-release.ts'
import { findPlan, type InstallPhase, type InstallPlan } from './install-plan.ts'
import type { UpdateHelper } from './update-helper.ts'

/** The application's side of an installation. The helper that `prepare` returns starts or cancels it. */
export interface UpdateInstallTransaction {
  prepare(release: UpdateRelease, installer: string): Promise<UpdateHelper>
  /** In a version that a helper has started: reports the start, and waits until there is no way back. */
  acknowledge(args: readonly string[], isHealthy: boolean): Promise<void>
  /** Whether a helper finishes an installation, for which this process must end. An interrupted one gets a new helper. */
  recover(args: readonly string[]): Promise<boolean>
  /** What to tell the user about an installation that failed. */
  lastResult(): Promise<string | undefined>
}

/** This installation. Its paths are real ones. */
export interface Installed {
  userData: string
  /** The folder that an update replaces. */
  target: string
  runningVersion: string
  /** How long a helper may take to register, and to confirm a start. */
  patience: { registrationMs: number; confirmationMs: number }
}

export const usualPatience: Installed['patience'] = { registrationMs: 5000, confirmationMs: 10_000 }

export function newPlan({ target, userData, runningVersion }: Installed, release: UpdateRelease): InstallPlan {
  const { version, size, sha512, envelope, channel } = release
  const owner = { parentPID: process.pid, nonce: randomBytes(32).toString('hex') }
  return {
    target,
    userData,
    version,
    oldVersion: runningVersion,
    ...owner,
    size,
    sha512,
    envelope,
    channel,
    phase: 'created',
  }
}

export function findUpdateArgument(args: readonly string[], name: 'id' | 'nonce'): string | undefined {
  const prefix = `--vrd-update-${name}=`
  return args.find(argument => argument.startsWith(prefix))?.slice(prefix.length)
}

const startupFailure = (message: string) => new DesktopError('UPDATE_STARTUP_FAILED', message)
export const unhealthyStart = () => startupFailure('新版启动验证未通过。')
export const unknownTransaction = () => startupFailure('新版启动事务校验未通过。')

export async function waitForInstallPhase(
  planPath: string,
  expected: InstallPlan,
  wanted: InstallPhase,
  limitMs: number,
): Promise<void> {
  async function isReached(): Promise<boolean> {
    const { nonce, version, phase } = (await findPlan(planPath)) ?? {}
    if (nonce !== expected.nonce || version !== expected.version || (phase !== wanted && phase !== 'launching')) {
      throw startupFailure('更新确认未完成，尚未开始恢复旧版数据。')
    }
    return phase === wanted
  }
  if (!(await poll(isReached, { everyMs: 100, limitMs }))) throw startupFailure('更新确认超时，尚未开始恢复旧版数据。')
}

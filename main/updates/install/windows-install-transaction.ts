/*
 * Carries out an update on Windows from the application's side, with the real replacing left to a
 * helper program. `prepare` sets up a transaction folder with a plan and a copy of the helper, but
 * doesn't start the replacement. The new version, once launched, confirms itself through
 * `acknowledge`, while `recover` hands an interrupted replacement to a new helper and `lastResult`
 * words a failed one for the user. The plans on disk are what the methods share, and a plan's
 * phase decides which of them takes it up.
 */
import { randomUUID } from 'node:crypto'
import { link, readFile, realpath, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import valid from 'semver/functions/valid.js'
import { DesktopError } from '../../../common/errors/index.ts'
import { isRunning } from '../../../lib/is-running.ts'
import { parseJson } from '../../../lib/pure/records.ts'
import { hasErrorCode } from '../../../lib/system-error.ts'
import type { UpdateRelease } from '../feed/update-release.ts'
import { type InstallPlan, planPathIn } from './install-plan.ts'
import {
  findUpdateArgument,
  type Installed,
  type UpdateInstallTransaction,
  unhealthyStart,
  unknownTransaction,
} from './install-transaction.ts'
import { TransactionStore } from './transaction-store.ts'
import { UpdateHelper } from './update-helper.ts'

interface WindowsInstalled extends Installed {
  /** Holds the helper's executable and its script. */
  helperFolder: string
}

const helperExecutable = 'vrd-update-helper.exe'
const helperScript = 'vrd-update-helper.cjs'
const idPattern = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/
/**
 * Checks the nonce on the command line and the one in a plan alike.
 */
const noncePattern = /^[0-9a-f]{64}$/

export class WindowsInstallTransaction implements UpdateInstallTransaction {
  private readonly store: TransactionStore

  constructor(private readonly installed: WindowsInstalled) {
    this.store = new TransactionStore({
      installed,
      folderName: 'windows-update-transactions',
      idPattern,
      helperFiles: [helperExecutable, helperScript].map(name => join(installed.helperFolder, name)),
      isOurs: plan => validateInstallPlan(plan, installed),
    })
  }

  async prepare(release: UpdateRelease, installer: string): Promise<UpdateHelper> {
    const helper = this.helperIn(await this.store.create(randomUUID(), release, { installer }))
    // The helper's own failure goes along as the cause, while the user reads that nothing was
    // lost.
    await helper.prepare().catch(cause => {
      throw new DesktopError('UPDATE_PREPARE_FAILED', '更新准备失败，原应用与用户数据仍保留。', undefined, { cause })
    })
    return helper
  }

  /**
   * A start without a nonce is an ordinary one and returns quietly. With a nonce, anything that
   * doesn't fit throws before a marker is written.
   */
  async acknowledge(args: readonly string[], isHealthy: boolean): Promise<void> {
    const { runningVersion: version } = this.installed
    const nonce = findUpdateArgument(args, 'nonce')
    if (!nonce) return
    if (!isHealthy || !noncePattern.test(nonce)) throw unhealthyStart()

    const transactions = await this.store.list(id => console.warn('Ignored invalid Windows update transaction', id))
    // The nonce alone isn't enough: the old version started with the same argument must not
    // confirm the update.
    const ours = transactions.find(
      ({ plan }) => plan.nonce === nonce && plan.version === version && plan.phase === 'launching',
    )
    if (!ours) throw unknownTransaction()
    const marker = { nonce, version, pid: process.pid }
    await this.store.reportStart(ours, 'complete', path => writeHealthMarker(path, marker))
  }

  async recover(): Promise<boolean> {
    // A plan without a helper's process id is passed over, and one whose helper still runs is left
    // to that helper.
    const abandoned = (await this.store.list()).find(
      ({ plan: { phase, helperPID } }) =>
        (phase === 'installing' || phase === 'launching') && helperPID && !isRunning(helperPID),
    )
    if (!abandoned) return false
    // A helper that died can't remove its own lock, so it goes before the next one starts. `force`
    // lets a missing lock pass.
    await rm(join(abandoned.folder, 'helper.lock'), { force: true })
    await this.store.takeOver(abandoned)
    await this.helperIn(abandoned.folder).start('recover')
    return true
  }

  async lastResult(): Promise<string | undefined> {
    const transactions = await this.store.list()
    return transactions.map(({ plan }) => describeFailure(plan, this.installed.runningVersion)).find(Boolean)
  }

  private helperIn(folder: string): UpdateHelper {
    return new UpdateHelper({
      commandLine: [join(folder, helperExecutable), join(folder, helperScript)],
      planPath: planPathIn(folder),
      registrationMs: this.installed.patience.registrationMs,
    })
  }
}

/**
 * `realpath` fails for a folder that is gone, which gives `undefined` and so refuses the plan. The
 * paths in `installed` must be resolved already, or no plan would match.
 */
async function validateInstallPlan(plan: InstallPlan, installed: Installed): Promise<boolean> {
  if (!noncePattern.test(plan.nonce) || !valid(plan.version) || !valid(plan.oldVersion)) return false
  if (plan.phase === 'replacing' || plan.phase === 'confirmed') return false
  const isSame = async (place: 'target' | 'userData') =>
    (await realpath(plan[place]).catch(() => undefined)) === installed[place]
  return (await isSame('target')) && isSame('userData')
}

function describeFailure(
  { phase, oldVersion, shellRestored }: InstallPlan,
  runningVersion: string,
): string | undefined {
  // Reported whatever version runs now, unlike the rollback below.
  if (phase === 'rollback-failed' || phase === 'installer-stuck') {
    return '上次更新需要人工检查，备份和安装记录已保留。请勿删除更新事务目录。'
  }
  // Transactions are kept for good, and a later update may have succeeded.
  if (phase !== 'rolled-back' || oldVersion !== runningVersion) return undefined
  // Compared with `false` itself, so a plan that says nothing of the shell gets the plain message.
  return shellRestored === false
    ? '上次更新未完成，已恢复程序文件；快捷方式和安装登记需要检查。备份和安装记录已保留。'
    : '上次更新未完成，已恢复原应用。账户、会话和项目仍保留。'
}

/** A link appears whole and never replaces a file, so only one process can claim to be the new version. */
async function writeHealthMarker(path: string, marker: { nonce: string; version: string; pid: number }): Promise<void> {
  // It lies beside the marker because a hard link can't cross volumes.
  const temporary = `${path}.${randomUUID()}.tmp`
  try {
    await writeFile(temporary, JSON.stringify(marker), { flag: 'wx' })
    await link(temporary, path)
  } catch (error) {
    // The marker is there already. The same content means that this process has reported before,
    // which is fine; another `pid` means that a second process got there first, and that throws.
    if (!hasErrorCode(error, 'EEXIST')) throw error
    if (!isDeepStrictEqual(parseJson(await readFile(path, 'utf8')), marker))
      throw new Error('Conflicting update acknowledgement')
  } finally {
    // After a successful link this removes just the second name, and the marker stays.
    await rm(temporary, { force: true })
  }
}

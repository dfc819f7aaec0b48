/*
 * Prepares, confirms and recovers installations on macOS and Linux through a helper that runs
 * outside the application. The store keeps a folder for each transaction with a plan and a copy of
 * the helper, and both sides follow the plan's phase. `prepare` creates the folder and returns its
 * helper, `acknowledge` answers that helper from the new version, and `recover` deals at a start
 * with what an earlier run has left. Process numbers in the plan show whether somebody still works
 * on it, so nothing is cancelled or handed over while one of them lives.
 */
import { randomUUID } from 'node:crypto'
import { stat, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { isRunning } from '../../../lib/is-running.ts'
import { matches } from '../../../lib/pure/records.ts'
import { ProgramError } from '../../../lib/run-program.ts'
import type { UpdateRelease } from '../feed/update-release.ts'
import { type InstallPlan, planPathIn } from './install-plan.ts'
import {
  findUpdateArgument,
  type Installed,
  type UpdateInstallTransaction,
  unhealthyStart,
  unknownTransaction,
} from './install-transaction.ts'
import { manualInstallTexts } from './manual-install-texts.ts'
import { type StoredTransaction, TransactionStore } from './transaction-store.ts'
import { UpdateHelper } from './update-helper.ts'

interface PosixInstalled extends Installed {
  platform: NodeJS.Platform
  /** A program on macOS, a script for Node on Linux. */
  helperSource: string
}

/**
 * The form of `randomUUID`: 36 characters, hex digits and dashes. It also guards the id that
 * arrives as an argument.
 */
const idPattern = /^[0-9a-f-]{36}$/

/** The new version inherits the helper's environment, and on Linux it needs these to open a window and take typing. */
const windowVariables =
  /^(PATH|HOME|TMPDIR|DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|DBUS_SESSION_BUS_ADDRESS|XDG_\w+|LANG|LANGUAGE|LC_\w+|XMODIFIERS|GTK_IM_MODULE|VIRELO_CHROMIUM)$/

/** The application, its web tabs and the agent's commands reach nothing behind a proxy without them. */
const networkVariables = /^((https?|all|no)_proxy|node_extra_ca_certs)$/i

/** A helper at work writes its plan more often than this. Later its number may be another process's. */
const longestStepMs = 120_000

/** The transaction of macOS and Linux. */
export class PosixInstallTransaction implements UpdateInstallTransaction {
  private readonly store: TransactionStore

  constructor(private readonly installed: PosixInstalled) {
    this.store = new TransactionStore({
      installed,
      folderName: 'update-transactions',
      idPattern,
      helperFiles: [installed.helperSource],
      // Real paths on both sides, so comparing the strings is enough.
      isOurs: plan => plan.target === installed.target,
    })
  }

  async prepare(release: UpdateRelease, installer: string): Promise<UpdateHelper> {
    const { platform } = this.installed
    const id = randomUUID()
    // The plan names the installer `dmg` on macOS and `installer` on Linux.
    const source = platform === 'darwin' ? { dmg: installer } : { installer }
    const helper = this.helperIn(await this.store.create(id, release, { id, ...source }))
    try {
      await helper.prepare()
      return helper
    } catch (cause) {
      // Cancelled for every failure, also where the user is then sent to a manual installation.
      await helper.cancel()
      // The helper's whole output must be this word, apart from white space around it.
      // `installUpdate` turns the resulting code into an offer to open the installer.
      if (cause instanceof ProgramError && cause.output.trim() === 'MANUAL_INSTALL_REQUIRED') {
        throw new DesktopError('MANUAL_INSTALL_REQUIRED', manualInstallTexts(platform).refusal)
      }
      throw new DesktopError('UPDATE_PREPARE_FAILED', '新版安装准备失败，当前应用未替换。', undefined, { cause })
    }
  }

  async acknowledge(args: readonly string[], isHealthy: boolean): Promise<void> {
    const { target, runningVersion: version } = this.installed
    const id = findUpdateArgument(args, 'id')
    const nonce = findUpdateArgument(args, 'nonce')
    // An ordinary start has neither argument. With only one of them the start goes on to fail
    // below.
    if (id === undefined && nonce === undefined) return
    if (!isHealthy || !matches(id, idPattern) || !nonce) throw unhealthyStart()

    // Everything must fit at once: id, nonce, the running version and the phase. A start after a
    // rollback finds `rolled-back` and is refused.
    const ours = (await this.store.list()).find(
      ({ plan }) => plan.id === id && plan.nonce === nonce && plan.version === version && plan.phase === 'launching',
    )
    // Without a living helper nobody would record the confirmation that is awaited next.
    if (!ours?.plan.helperPID || !isRunning(ours.plan.helperPID)) throw unknownTransaction()
    const marker = JSON.stringify({ nonce, version, target, pid: process.pid })
    // The flag `wx` fails if the marker exists, so one process at most can report the start of a
    // transaction.
    await this.store.reportStart(ours, 'confirmed', path => writeFile(path, marker, { flag: 'wx', mode: 0o600 }))
  }

  async recover(args: readonly string[]): Promise<boolean> {
    for (const transaction of await this.store.list()) {
      const { folder, plan } = transaction
      // Skips the transaction whose helper has started this very process. An ordinary start has no
      // nonce, so this part skips nothing there.
      if (plan.userData !== this.installed.userData || plan.nonce === findUpdateArgument(args, 'nonce')) continue
      const isUnderWay = plan.phase === 'replacing' || plan.phase === 'launching'
      // An impatient press of the launcher has started this process, which would keep the new version from the data.
      if (isUnderWay && (await isHelperAtWork(transaction))) return true
      // Also reached when the helper's number lives but its plan is too old. That transaction is
      // then left alone and the start goes on.
      if (hasLivingProcess(plan)) continue
      // In these phases nothing has been replaced yet, so cancelling is enough and the start
      // continues.
      if (plan.phase === 'created' || plan.phase === 'prepared') await this.helperIn(folder).cancel()
      if (isUnderWay && (await this.handOver(transaction))) return true
    }
    return false
  }

  /**
   * Speaks only to the version that was restored: after an update from 1.0.0 was rolled back,
   * 1.0.0 reads the sentence and a later version doesn't. An unreadable store counts as no
   * failure.
   */
  async lastResult(): Promise<string | undefined> {
    const transactions = await this.store.list().catch(() => [])
    const hasFailed = transactions.some(
      ({ plan }) => plan.phase === 'rolled-back' && plan.oldVersion === this.installed.runningVersion,
    )
    return hasFailed ? '上次更新未能完成，已恢复原版本。账户、历史和工作区仍保留，可重新检查更新。' : undefined
  }

  private async handOver(abandoned: StoredTransaction): Promise<boolean> {
    try {
      // The old numbers go, since the system may give them to other processes. This process
      // becomes the parent.
      await this.store.takeOver(abandoned, { helperPID: undefined, launchedPID: undefined })
      await this.helperIn(abandoned.folder).start('recover')
      return true
    } catch (error) {
      if (this.installed.platform === 'darwin') throw error
      // The link always leads to a whole version. A helper that a power cut has damaged would else end every start.
      console.warn('An interrupted update could not be tidied up.')
      return false
    }
  }

  private helperIn(folder: string): UpdateHelper {
    // The transaction's own copy, not the installed helper, which the update replaces.
    const path = join(folder, basename(this.installed.helperSource))
    const common = { planPath: planPathIn(folder), registrationMs: this.installed.patience.registrationMs }
    if (this.installed.platform === 'darwin') {
      const { HOME, TMPDIR } = process.env
      // On macOS the helper gets a fixed search path and just two variables of this process.
      return new UpdateHelper({
        ...common,
        commandLine: [path],
        env: { PATH: '/usr/bin:/bin:/usr/sbin:/sbin', HOME, TMPDIR },
      })
    }
    const isKept = (name: string) => windowVariables.test(name) || networkVariables.test(name)
    const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => isKept(name)))
    return new UpdateHelper({ ...common, commandLine: [process.execPath, path], env })
  }
}

async function isHelperAtWork({ folder, plan }: StoredTransaction): Promise<boolean> {
  if (!plan.helperPID || !isRunning(plan.helperPID)) return false
  // A plan written 119 seconds ago still counts as work, one of 120 seconds doesn't.
  return Date.now() - (await stat(planPathIn(folder))).mtimeMs < longestStepMs
}

/**
 * The parent counts too, so a transaction that another running process is preparing isn't
 * cancelled under its hands.
 */
function hasLivingProcess({ parentPID, helperPID, launchedPID }: InstallPlan): boolean {
  return [parentPID, helperPID, launchedPID].some(pid => pid !== undefined && isRunning(pid))
}

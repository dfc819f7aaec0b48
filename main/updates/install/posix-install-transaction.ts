import { randomUUID } from 'node:crypto'
import { chmod, copyFile, mkdir, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { isRunning } from '../../../lib/is-running.ts'
import { matches } from '../../../lib/pure/records.ts'
import { ProgramError } from '../../../lib/run-program.ts'
import type { UpdateRelease } from '../feed/update-release.ts'
import {
  findPlan,
  healthMarkerBeside,
  type InstallPlan,
  listTransactionFolders,
  planPathIn,
  writePlan,
} from './install-plan.ts'
import {
  findUpdateArgument,
  type Installed,
  newPlan,
  type UpdateInstallTransaction,
  unhealthyStart,
  unknownTransaction,
  waitForInstallPhase,
} from './install-transaction.ts'
import { manualInstallTexts } from './manual-install-texts.ts'
import { UpdateHelper } from './update-helper.ts'

interface PosixInstalled extends Installed {
  platform: NodeJS.Platform
  /** A program on macOS, a script for Node on Linux. */
  helperSource: string
}

const idPattern = /^[0-9a-f-]{36}$/

/** The new version inherits the helper's environment, and on Linux it needs these to open a window and take typing. */
const windowVariables =
  /^(PATH|HOME|TMPDIR|DISPLAY|XAUTHORITY|DBUS_SESSION_BUS_ADDRESS|XDG_\w+|LANG|LANGUAGE|LC_\w+|XMODIFIERS|GTK_IM_MODULE|VIRELO_CHROMIUM)$/

/** The agent's commands get these from the application, and behind a proxy reach nothing without them. */
const proxyVariables = /^(HTTPS?|ALL|NO)_PROXY$/

/** The transaction of macOS and Linux. */
export class PosixInstallTransaction implements UpdateInstallTransaction {
  private readonly root: string

  constructor(private readonly installed: PosixInstalled) {
    this.root = join(installed.userData, 'update-transactions')
  }

  async prepare(release: UpdateRelease, installer: string): Promise<UpdateHelper> {
    const { platform, helperSource } = this.installed
    const id = randomUUID()
    const folder = join(this.root, id)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await copyFile(helperSource, this.helperPathIn(folder))
    for (const path of [folder, this.helperPathIn(folder)]) await chmod(path, 0o700)
    const source = platform === 'darwin' ? { dmg: installer } : { installer }
    await writePlan(planPathIn(folder), { id, ...source, ...newPlan(this.installed, release) })

    const helper = this.helperIn(folder)
    try {
      await helper.prepare()
      return helper
    } catch (error) {
      await helper.cancel()
      if (error instanceof ProgramError && error.output.trim() === 'MANUAL_INSTALL_REQUIRED') {
        throw new DesktopError('MANUAL_INSTALL_REQUIRED', manualInstallTexts(platform).refusal)
      }
      throw new DesktopError('UPDATE_PREPARE_FAILED', '新版安装准备失败，当前应用未替换。')
    }
  }

  async acknowledge(args: readonly string[], isHealthy: boolean): Promise<void> {
    const { target, runningVersion: version, patience } = this.installed
    const [id, nonce] = [findUpdateArgument(args, 'id'), findUpdateArgument(args, 'nonce')]
    if (id === undefined && nonce === undefined) return
    if (!isHealthy || !matches(id, idPattern) || !nonce) throw unhealthyStart()

    const planPath = planPathIn(join(this.root, id))
    const plan = await findPlan(planPath)
    const isOurs = plan?.id === id && plan.nonce === nonce && plan.version === version && plan.target === target
    if (!isOurs || plan.phase !== 'launching' || !plan.helperPID || !isRunning(plan.helperPID))
      throw unknownTransaction()
    const marker = JSON.stringify({ nonce, version, target, pid: process.pid })
    await writeFile(healthMarkerBeside(planPath), marker, { flag: 'wx', mode: 0o600 })
    await waitForInstallPhase(planPath, plan, 'confirmed', patience.confirmationMs)
  }

  async recover(): Promise<boolean> {
    for (const { folder, plan } of await this.transactions()) {
      if (plan.userData !== this.installed.userData || hasLivingProcess(plan)) continue
      if (plan.phase === 'created' || plan.phase === 'prepared') await this.helperIn(folder).cancel()
      if (plan.phase !== 'replacing' && plan.phase !== 'launching') continue
      if (await this.handOver(folder, plan)) return true
    }
    return false
  }

  async lastResult(): Promise<string | undefined> {
    const transactions = await this.transactions().catch(() => [])
    const hasFailed = transactions.some(
      ({ plan }) => plan.phase === 'rolled-back' && plan.oldVersion === this.installed.runningVersion,
    )
    return hasFailed ? '上次更新未能完成，已恢复原版本。账户、历史和工作区仍保留，可重新检查更新。' : undefined
  }

  private async handOver(folder: string, plan: InstallPlan): Promise<boolean> {
    try {
      const owners = { parentPID: process.pid, helperPID: undefined, launchedPID: undefined }
      await writePlan(planPathIn(folder), { ...plan, ...owners })
      await this.helperIn(folder).start('recover')
      return true
    } catch (error) {
      if (this.installed.platform === 'darwin') throw error
      // The link always leads to a whole version. A helper that a power cut has damaged would else end every start.
      console.warn('An interrupted update could not be tidied up.')
      return false
    }
  }

  /** Another installation may share the user's data, and has transactions of its own. */
  private async transactions() {
    const found = []
    for (const folder of await listTransactionFolders(this.root, idPattern)) {
      const plan = await findPlan(planPathIn(folder))
      if (plan?.target === this.installed.target) found.push({ folder, plan })
    }
    return found
  }

  private helperPathIn(folder: string): string {
    return join(folder, basename(this.installed.helperSource))
  }

  private helperIn(folder: string): UpdateHelper {
    const path = this.helperPathIn(folder)
    const common = { planPath: planPathIn(folder), registrationMs: this.installed.patience.registrationMs }
    if (this.installed.platform === 'darwin') {
      const { HOME, TMPDIR } = process.env
      return new UpdateHelper({
        ...common,
        commandLine: [path],
        env: { PATH: '/usr/bin:/bin:/usr/sbin:/sbin', HOME, TMPDIR },
      })
    }
    const isKept = (name: string) => windowVariables.test(name) || proxyVariables.test(name)
    const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => isKept(name)))
    return new UpdateHelper({ ...common, commandLine: [process.execPath, path], env })
  }
}

function hasLivingProcess({ parentPID, helperPID, launchedPID }: InstallPlan): boolean {
  return [parentPID, helperPID, launchedPID].some(pid => pid !== undefined && isRunning(pid))
}

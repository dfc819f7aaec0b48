import { chmod, copyFile, mkdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { UpdateRelease } from '../feed/update-release.ts'
import {
  findPlan,
  healthMarkerBeside,
  type InstallPhase,
  type InstallPlan,
  listTransactionFolders,
  planPathIn,
  writePlan,
} from './install-plan.ts'
import { type Installed, newPlan, waitForInstallPhase } from './install-transaction.ts'

interface TransactionStoreOptions {
  installed: Installed
  /** In the user's data. */
  folderName: string
  idPattern: RegExp
  /** Each transaction runs copies of its own, since an update replaces these. */
  helperFiles: string[]
  /** Another installation may share the user's data, and has transactions of its own. */
  isOurs(plan: InstallPlan): boolean | Promise<boolean>
}

export interface StoredTransaction {
  folder: string
  plan: InstallPlan
}

/** The folders of this installation's transactions, which are never deleted. */
export class TransactionStore {
  private readonly root: string

  constructor(private readonly options: TransactionStoreOptions) {
    this.root = join(options.installed.userData, options.folderName)
  }

  /** Returns its folder. */
  async create(id: string, release: UpdateRelease, source: Partial<InstallPlan>): Promise<string> {
    const { installed, helperFiles } = this.options
    const folder = join(this.root, id)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    for (const file of helperFiles) {
      const copy = join(folder, basename(file))
      await copyFile(file, copy)
      await chmod(copy, 0o700)
    }
    await writePlan(planPathIn(folder), { ...source, ...newPlan(installed, release) })
    return folder
  }

  async list(onInvalid?: (id: string) => void): Promise<StoredTransaction[]> {
    const found: StoredTransaction[] = []
    for (const folder of await listTransactionFolders(this.root, this.options.idPattern)) {
      const plan = await findPlan(planPathIn(folder))
      if (plan && (await this.options.isOurs(plan))) found.push({ folder, plan })
      else onInvalid?.(basename(folder))
    }
    return found
  }

  /** For a transaction that no living process works on. */
  async takeOver({ folder, plan }: StoredTransaction, change: Partial<InstallPlan> = {}): Promise<void> {
    await writePlan(planPathIn(folder), { ...plan, parentPID: process.pid, ...change })
  }

  /** Tells the helper that this version has started, and waits until it has recorded that. */
  async reportStart(
    { folder, plan }: StoredTransaction,
    success: InstallPhase,
    writeMarker: (path: string) => Promise<void>,
  ): Promise<void> {
    const planPath = planPathIn(folder)
    await writeMarker(healthMarkerBeside(planPath))
    await waitForInstallPhase(planPath, plan, success, this.options.installed.patience.confirmationMs)
  }
}

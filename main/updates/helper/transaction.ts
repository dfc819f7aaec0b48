import { rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { type InstallPhase, type InstallPlan, readPlan, writePlan } from '../install/install-plan.ts'
import { Installation } from './installation.ts'

/** The plan in the helper's hands. */
export class Transaction {
  readonly installerCopy: string
  /** What the versions that the helper starts print. */
  readonly launchLog: string
  readonly installation: Installation

  private constructor(
    readonly planPath: string,
    private latest: InstallPlan,
  ) {
    this.installerCopy = join(dirname(planPath), 'installer.tar.gz')
    this.launchLog = join(dirname(planPath), 'launch.log')
    this.installation = new Installation(latest)
  }

  static async open(planPath: string): Promise<Transaction> {
    return new Transaction(planPath, await readPlan(planPath))
  }

  get plan(): InstallPlan {
    return this.latest
  }

  requirePhase(...phases: InstallPhase[]): void {
    if (!phases.includes(this.plan.phase)) throw new Error(`The transaction is in the phase ${this.plan.phase}`)
  }

  /** While the process named in the plan lives, no application takes the transaction for abandoned. */
  takeOver(): Promise<void> {
    return this.record({ helperPID: process.pid })
  }

  removeInstallerCopy(): Promise<void> {
    return rm(this.installerCopy, { force: true })
  }

  async record(change: Partial<InstallPlan>): Promise<void> {
    this.latest = { ...this.latest, ...change }
    await writePlan(this.planPath, this.latest)
  }
}

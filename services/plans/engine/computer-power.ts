import { isOff } from '../../computers/registry.ts'
import { HttpRefusal } from '../../http/http-refusal.ts'
import { isBusy, type Target } from '../hosts/targets.ts'
import type { Plan } from '../records/plan-store.ts'
import type { PlanRecords } from '../records/records.ts'
import type { Run } from '../records/run-store.ts'

interface StartedComputer {
  id: string
  planId: string
  epoch: number
}

/** Starts a cloud computer for a plan that may, and stops it again only if that very start is still running. */
export class ComputerPower {
  constructor(private readonly records: PlanRecords) {}

  /** Once for each run, so that a computer which its user stops meanwhile stays off. Returns whether it did. */
  startFor({ id, accountId, config }: Plan, run: Run, target: Target): boolean {
    const { computers, database } = this.records
    const consent = config.cloud_start_policy === 'automatic' && config.billing_consent
    if (!consent || target.state !== 'stopped' || run.hasStartedComputer) return false
    try {
      const { epoch } = computers.power.start(accountId, target.id, consent)
      database.run('INSERT OR REPLACE INTO plan_started_computers VALUES (?, ?, ?)', target.id, id, epoch)
      return true
    } catch (error) {
      // The terms have changed, or the quota is used up: the run waits as for any computer that is off.
      if (error instanceof HttpRefusal) return false
      throw error
    }
  }

  stopUnneeded(): void {
    const { database } = this.records
    const sql = 'SELECT computer_id AS id, plan_id AS planId, epoch FROM plan_started_computers'
    for (const started of database.all<StartedComputer>(sql)) {
      database.transaction(() => {
        if (this.release(started)) database.run('DELETE FROM plan_started_computers WHERE computer_id = ?', started.id)
      })
    }
  }

  /** Returns whether the computer is no longer the plan's concern. */
  private release({ id, planId, epoch }: StartedComputer): boolean {
    const { computers, planStore, runStore, reports } = this.records
    const computer = computers.registry.read(id)
    if (computer.epoch !== epoch || isOff(computer)) return true
    const { config, nextDueAt } = planStore.read(planId)
    if (runStore.findOpen(planId) || (config.schedule.mode === 'window' && nextDueAt !== undefined)) return false
    if (!config.stop_after_run) return true
    const hasOtherRuns = runStore.listOpen().some(({ place }) => place.target_id === id)
    if (hasOtherRuns || reports.list(id, 'sessions').some(isBusy)) return false
    computers.power.stop(computer.accountId, id)
    return true
  }
}

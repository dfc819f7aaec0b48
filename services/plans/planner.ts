/*
 * Builds the planner's parts once and wires them together by passing each what it needs. The
 * records come first because every other part reads and writes through them.
 */
import { ComputerPower } from './engine/computer-power.ts'
import { Dispatcher } from './engine/dispatcher.ts'
import { Scheduler } from './engine/scheduler.ts'
import { Triggers } from './engine/triggers.ts'
import { Migrations } from './migrations.ts'
import { Plans } from './plans.ts'
import { Proposals } from './proposals.ts'
import { openRecords, type PlannerDependencies } from './records/records.ts'
import { Runs } from './runs.ts'

/** Plans and to-dos, and what starts them. See README.md. */
export type Planner = ReturnType<typeof openPlanner>

export function openPlanner(dependencies: PlannerDependencies) {
  const records = openRecords(dependencies)
  const { revisions, targets, planStore, runStore, occurrenceStore } = records
  const runs = new Runs(records)
  // Needs `runs`, since a change of timing also drops runs that haven't been sent.
  const plans = new Plans(records, runs)
  const triggers = new Triggers(records, runs)
  // The dispatcher and the scheduler must get this same instance, or each would work with a
  // `ComputerPower` of its own.
  const power = new ComputerPower(records)
  return {
    revisions,
    targets,
    planStore,
    runStore,
    occurrenceStore,
    runs,
    plans,
    triggers,
    proposals: new Proposals(records, plans),
    migrations: new Migrations(records, plans),
    scheduler: new Scheduler(records, triggers, new Dispatcher(records, plans, power), power),
  }
}

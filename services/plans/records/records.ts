/*
 * Opens the stores over one set of dependencies and hands them on together with those
 * dependencies. The three stores share one `Revisions`, so a change in any of them counts towards
 * the same number per account.
 */
import type { Computers } from '../../computers/computers.ts'
import type { Relay } from '../../relay/relay.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import type { Switches } from '../../switches.ts'
import { HostReports } from '../hosts/host-reports.ts'
import { Targets } from '../hosts/targets.ts'
import { OccurrenceStore } from './occurrence-store.ts'
import { PlanStore } from './plan-store.ts'
import { Revisions } from './revisions.ts'
import { RunStore } from './run-store.ts'

export interface PlannerDependencies extends RecordDependencies {
  relay: Relay
  computers: Computers
  switches: Switches
}

/** What every part of the planner is given. */
export type PlanRecords = ReturnType<typeof openRecords>

export function openRecords(dependencies: PlannerDependencies) {
  const revisions = new Revisions(dependencies)
  // Shared with `Targets`, so that both look at the same reports.
  const reports = new HostReports(dependencies.relay.catalogs)
  // The dependencies are spread in as well, which is where `database`, `now` and `noteEffect` come
  // from for code that is given only the records.
  return {
    ...dependencies,
    revisions,
    reports,
    targets: new Targets({ ...dependencies, hosts: dependencies.relay.hosts, reports }),
    planStore: new PlanStore({ ...dependencies, revisions }),
    runStore: new RunStore({ ...dependencies, revisions }),
    occurrenceStore: new OccurrenceStore({ ...dependencies, revisions }),
  }
}

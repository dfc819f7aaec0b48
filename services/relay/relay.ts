/*
 * Builds the relay's parts over one set of dependencies, so that they share one clock and one
 * `wakeups`.
 */
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { Catalogs, catalogTables } from './catalogs.ts'
import { HostOperations, hostOperationTables } from './host-operations.ts'
import { Hosts, hostTables } from './hosts.ts'
import { PhoneTasks, phoneTaskTables } from './phone-tasks.ts'
import { Reads } from './reads.ts'

/**
 * `Reads` adds no table, as its records are held in memory.
 */
export const relayTables = [hostTables, hostOperationTables, catalogTables, phoneTaskTables].join(';')

/** The way to desktops and cloud computers. See README.md. */
export type Relay = ReturnType<typeof openRelay>

/**
 * `wakeups` is handed out too, because a held claim waits on the same object that `reads.ask`
 * wakes.
 */
export function openRelay(dependencies: RecordDependencies) {
  return {
    hosts: new Hosts(dependencies),
    operations: new HostOperations(dependencies),
    catalogs: new Catalogs(dependencies),
    reads: new Reads(dependencies),
    phoneTasks: new PhoneTasks(dependencies),
    wakeups: dependencies.wakeups,
  }
}

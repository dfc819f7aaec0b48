/*
 * Builds the objects that keep the cloud computers' records and hands them out as one. Each is
 * made after those it depends on: the meter takes the registry, and power takes the registry, the
 * tariff and the meter. The intake and the dispatcher get the same registry, power, ledger and
 * attachments that callers get, so they all act on one set of records.
 */
import type { BillingNotices } from '../billing/billing-notices.ts'
import type { Memberships } from '../membership/memberships.ts'
import type { Quotas } from '../membership/quotas.ts'
import type { ObjectStore } from '../objects/object-store.ts'
import type { Relay } from '../relay/relay.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { Attachments, attachmentTables } from './attachments.ts'
import { canConfine, type Programs } from './machines/confinement.ts'
import { Meter, meterTables } from './meter.ts'
import { Tariff, tariffTables } from './offers.ts'
import { Dispatcher } from './operations/dispatcher.ts'
import { Intake } from './operations/intake.ts'
import { Ledger, ledgerTables } from './operations/ledger.ts'
import { Pages, pageTables } from './pages.ts'
import { Power } from './power.ts'
import { Registry, registryTables } from './registry.ts'

interface ComputersDependencies extends RecordDependencies {
  computerPrograms: Programs
  relay: Relay
  objects: ObjectStore
  memberships: Memberships
  quotas: Quotas
  billingNotices: BillingNotices
}

const tables = [registryTables, tariffTables, meterTables, ledgerTables, pageTables, attachmentTables]
/**
 * Neither the meter's text nor the tariff's ends in a semicolon, so the join has to supply it.
 */
export const computerTables = tables.join(';')

/** The cloud computers' records. See README.md. */
export type Computers = ReturnType<typeof openComputers>

export function openComputers(dependencies: ComputersDependencies) {
  // Asked anew at each call, since bubblewrap and the built programs are looked up on disk and may
  // appear while the services run.
  const isEnabled = () => canConfine(dependencies.computerPrograms)
  const registry = new Registry(dependencies)
  const tariff = new Tariff(dependencies)
  const meter = new Meter({ ...dependencies, registry })
  const power = new Power({ ...dependencies, registry, tariff, meter, isEnabled })
  const records = { registry, power, ledger: new Ledger(dependencies), attachments: new Attachments(dependencies) }
  return {
    ...records,
    isEnabled,
    tariff,
    meter,
    pages: new Pages(dependencies),
    intake: new Intake({ ...dependencies, ...records }),
    dispatcher: new Dispatcher({ ...dependencies, ...records }),
  }
}

import type { RecordDependencies } from '../store/record-dependencies.ts'
import { refusal } from './refusals.ts'

/** What a request that may start a computer says of the terms that its user was shown. */
export interface Consent {
  billing_rules_version?: string
  tariff_version?: number
}

export const offerRevision = 1
const rulesVersion = 'quota-v1'

/** The basic one doesn't start for a message, so its messages wait in the computer's own queue. */
export const offers = {
  standard: { name: '标准型', cpu: 4, memoryMib: 8192, diskGib: 50, unitsPerSecond: 20, startsForMessage: true },
  basic: { name: '基础型', cpu: 2, memoryMib: 4096, diskGib: 20, unitsPerSecond: 10, startsForMessage: false },
}

export type OfferId = keyof typeof offers

export const isOfferId = (id: string): id is OfferId => Object.hasOwn(offers, id)

export function specOf(offerId: OfferId, tariffVersion: number) {
  const { cpu, memoryMib, diskGib } = offers[offerId]
  return {
    family: 'standard',
    cpu,
    memory_mib: memoryMib,
    disk_gib: diskGib,
    environment: '在本机隔离运行，使用本机已装的程序，没有网络；核数、内存和磁盘只是标称，不作限制。',
    terms: '开机期间按时长使用智能体额度。',
    billing: { rules_version: rulesVersion, tariff_version: tariffVersion, mode: 'enforced' },
  }
}

export function capabilitiesOf(offerId: OfferId) {
  const always = [
    ...['agents', 'files', 'queue', 'chat_controls', 'attachments', 'permissions', 'context_usage'],
    ...['project_management_v1', 'project_topics_v1'],
  ]
  return {
    ...Object.fromEntries(always.map(name => [name, true])),
    task_autostart_v1: offers[offerId].startsForMessage,
  }
}

export const tariffTables = 'CREATE TABLE cloud_tariffs (version INTEGER PRIMARY KEY)'

/** The version of the terms under which a computer is started now. */
export class Tariff {
  constructor(private readonly dependencies: RecordDependencies) {}

  get consent(): Required<Consent> {
    const version = this.dependencies.database.figure('SELECT max(version) FROM cloud_tariffs') || 1
    return { billing_rules_version: rulesVersion, tariff_version: version }
  }

  /** No computer starts again until its user has agreed anew. */
  revise(): void {
    this.dependencies.database.run('INSERT INTO cloud_tariffs VALUES (?)', this.consent.tariff_version + 1)
  }

  requireConsent({ billing_rules_version: rules, tariff_version: version }: Consent): void {
    if (rules === undefined || version === undefined) throw refusal('CLOUD_BILLING_CONSENT_REQUIRED')
    if (rules !== rulesVersion || version !== this.consent.tariff_version) throw refusal('CLOUD_TARIFF_CHANGED')
  }
}

import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newHexId } from '../store/tokens.ts'
import { type OfferId, offers } from './offers.ts'
import { refusal } from './refusals.ts'

export interface Computer {
  id: string
  accountId: number
  name: string
  offerId: OfferId
  /** The one that was agreed to at its last start. */
  tariffVersion: number
  state: 'stopped' | 'starting' | 'ready' | 'recovering' | 'stopping' | 'error'
  /** Counts its starts. */
  epoch: number
  /** Why the service itself stopped it. */
  stopReason: string | null
  /** Its running time has been charged up to then. Null while it isn't running. */
  chargedUntil: number | null
  /** Run on quota that the account doesn't have yet. */
  advanceSeconds: number
  shutdownRevision: number
  /** Of the scheduled shutdown, in milliseconds. */
  stopAt: number | null
}

type Change = Partial<Omit<Computer, 'id' | 'accountId' | 'name' | 'offerId'>>

export const registryTables = `
  CREATE TABLE cloud_computers (
    id TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts, name TEXT NOT NULL, offer_id TEXT NOT NULL,
    tariff_version INTEGER NOT NULL, state TEXT NOT NULL DEFAULT 'stopped', epoch INTEGER NOT NULL DEFAULT 0,
    stop_reason TEXT, charged_until INTEGER, advance_seconds INTEGER NOT NULL DEFAULT 0,
    shutdown_revision INTEGER NOT NULL DEFAULT 0, stop_at INTEGER)`

const select = `
  SELECT id, account_id AS accountId, name, offer_id AS offerId, tariff_version AS tariffVersion, state, epoch,
    stop_reason AS stopReason, charged_until AS chargedUntil, advance_seconds AS advanceSeconds,
    shutdown_revision AS shutdownRevision, stop_at AS stopAt
  FROM cloud_computers`

export const isOff = ({ state }: Computer): boolean => state === 'stopped' || state === 'error'
export const isComingUp = ({ state }: Computer): boolean => state === 'starting' || state === 'recovering'

/** The records of the cloud computers. */
export class Registry {
  constructor(private readonly dependencies: RecordDependencies) {}

  /** It is stopped, and its disk is made at its first start. */
  add(accountId: number, offerId: OfferId, tariffVersion: number): Computer {
    const id = newHexId()
    const name = `${offers[offerId].name}电脑 ${this.list(accountId).length + 1}`
    const sql = 'INSERT INTO cloud_computers (id, account_id, name, offer_id, tariff_version) VALUES (?, ?, ?, ?, ?)'
    this.dependencies.database.run(sql, id, accountId, name, offerId, tariffVersion)
    return this.read(id)
  }

  /** Of one account, or of all. */
  list(accountId?: number): Computer[] {
    const sql = `${select} WHERE account_id = coalesce(?, account_id) ORDER BY rowid`
    return this.dependencies.database.all(sql, accountId ?? null)
  }

  listSwitchedOn(): Computer[] {
    return this.dependencies.database.all(`${select} WHERE state NOT IN ('stopped', 'error')`)
  }

  /** With an account, another's computer is refused like an unknown one. */
  read(id: string, accountId?: number): Computer {
    const sql = `${select} WHERE id = ? AND account_id = coalesce(?, account_id)`
    const computer = this.dependencies.database.find<Computer>(sql, id, accountId ?? null)
    if (!computer) throw refusal('CLOUD_COMPUTER_NOT_FOUND')
    return computer
  }

  update(id: string, change: Change): Computer {
    const next = { ...this.read(id), ...change }
    this.dependencies.database.run(
      `UPDATE cloud_computers SET tariff_version = ?, state = ?, epoch = ?, stop_reason = ?, charged_until = ?,
         advance_seconds = ?, shutdown_revision = ?, stop_at = ? WHERE id = ?`,
      ...[next.tariffVersion, next.state, next.epoch, next.stopReason, next.chargedUntil],
      ...[next.advanceSeconds, next.shutdownRevision, next.stopAt, id],
    )
    this.dependencies.wakeups.wakeAll()
    return next
  }
}

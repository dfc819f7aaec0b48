import { randomBytes } from 'node:crypto'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { sha256 } from '../store/tokens.ts'
import { RelayRefusal } from './refusal.ts'
import type { Registration } from './schemas.ts'

export interface Host {
  /** A desktop's node id, or a cloud computer's id. */
  id: string
  accountId: number
  kind: 'desktop' | 'cloud_computer'
  name: string
  enabled: boolean
  /** As a desktop last registered itself. */
  registration?: Registration
  /** The run of the host's program that claims its work. */
  instance: string | null
  /** Milliseconds since the epoch; 0 before the first claim. */
  claimedAt: number
}

interface HostRow {
  id: string
  account_id: number
  kind: Host['kind']
  token_hash: string
  name: string
  enabled: number
  registration: string | null
  instance: string | null
  replaced_instance: string | null
  claimed_at: number
}

export const hostTables = `
  CREATE TABLE relay_hosts (
    id TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts, kind TEXT NOT NULL, token_hash TEXT NOT NULL,
    name TEXT NOT NULL, enabled INTEGER NOT NULL, registration TEXT, instance TEXT, replaced_instance TEXT,
    claimed_at INTEGER NOT NULL DEFAULT 0)`

/** A host claims twice a second, but not while it carries out an operation. */
const offlineAfterMs = 10_000

/** Who may claim work: each host belongs to one account, proves itself by its token, and runs once. */
export class Hosts {
  constructor(private readonly dependencies: RecordDependencies) {}

  register(accountId: number, token: string, registration: Registration): Host {
    const { node_id: id, name, enabled } = registration
    if (this.findRow(id)) this.authenticate(accountId, id, token)
    this.save({ id, accountId, kind: 'desktop', name, enabled, registration }, token)
    return this.authenticate(accountId, id, token)
  }

  /** For each start of a cloud computer. Returns its token; the one before it is void. */
  admitComputer(computer: Pick<Host, 'id' | 'accountId' | 'name'>): string {
    const token = randomBytes(32).toString('hex')
    this.save({ ...computer, kind: 'cloud_computer', enabled: true }, token)
    this.dependencies.database.run('UPDATE relay_hosts SET instance = NULL, claimed_at = 0 WHERE id = ?', computer.id)
    return token
  }

  /** For a cloud computer that stops. Its catalogue and its operations stay. */
  disable(id: string): void {
    this.dependencies.database.run('UPDATE relay_hosts SET enabled = 0 WHERE id = ?', id)
    this.dependencies.wakeups.wakeAll()
  }

  find(id: string): Host | undefined {
    const row = this.findRow(id)
    return row && hostOf(row)
  }

  /** Of one account, or of all. */
  list(accountId?: number): Host[] {
    const sql = 'SELECT * FROM relay_hosts WHERE account_id = coalesce(?, account_id) ORDER BY rowid'
    return this.dependencies.database.all<HostRow>(sql, accountId ?? null).map(hostOf)
  }

  isOnline({ enabled, claimedAt }: Host): boolean {
    return enabled && this.dependencies.now() - claimedAt < offlineAfterMs
  }

  /** An unknown host and another account's are refused alike. */
  authenticate(accountId: number, id: string, token: string): Host {
    const row = this.findRow(id)
    if (row?.account_id !== accountId || row.token_hash !== sha256(token)) {
      throw new RelayRefusal(403, 'HOST_FORBIDDEN', '设备未注册或凭据无效。')
    }
    return hostOf(row)
  }

  /** A new instance takes over at once, as after a restart. The one that it replaced returns only if it goes silent. */
  noteClaim(host: Host, instance: string): void {
    const { database, now, wakeups } = this.dependencies
    requireEnabled(host)
    if (host.instance !== instance) {
      if (this.findRow(host.id)?.replaced_instance === instance && this.isOnline(host)) throw instanceReplaced()
      database.run('UPDATE relay_hosts SET replaced_instance = instance, instance = ? WHERE id = ?', instance, host.id)
    }
    database.run('UPDATE relay_hosts SET claimed_at = ? WHERE id = ?', now(), host.id)
    if (host.instance !== instance || !this.isOnline(host)) wakeups.wakeAll()
  }

  private save(host: Omit<Host, 'instance' | 'claimedAt'>, token: string): void {
    const { id, accountId, kind, name, enabled, registration } = host
    const sql = `
      INSERT INTO relay_hosts (id, account_id, kind, token_hash, name, enabled, registration) VALUES (?, ?, ?, ?, ?, ?, ?)
      ON CONFLICT DO UPDATE SET
        token_hash = excluded.token_hash, name = excluded.name, enabled = excluded.enabled,
        registration = excluded.registration`
    const stored = registration ? JSON.stringify(registration) : null
    this.dependencies.database.run(sql, id, accountId, kind, sha256(token), name, Number(enabled), stored)
  }

  private findRow(id: string): HostRow | undefined {
    return this.dependencies.database.find('SELECT * FROM relay_hosts WHERE id = ?', id)
  }
}

function requireEnabled({ enabled }: Host): void {
  if (!enabled) throw new RelayRefusal(409, 'HOST_DISABLED', '这台电脑已关闭远程访问。')
}

export function requireInstance(host: Host, instance: string): void {
  requireEnabled(host)
  if (host.instance !== instance) throw instanceReplaced()
}

const instanceReplaced = () => new RelayRefusal(409, 'HOST_INSTANCE_REPLACED', '这台电脑已在别处连接。')

function hostOf({ id, account_id, kind, name, enabled, registration, instance, claimed_at }: HostRow): Host {
  return {
    id,
    accountId: account_id,
    kind,
    name,
    enabled: enabled === 1,
    registration: registration ? JSON.parse(registration) : undefined,
    instance,
    claimedAt: claimed_at,
  }
}

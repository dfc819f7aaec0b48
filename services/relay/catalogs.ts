import type { RecordDependencies } from '../store/record-dependencies.ts'
import type { Host } from './hosts.ts'
import { RelayRefusal } from './refusal.ts'
import type { CatalogPage } from './schemas.ts'

/** `folder_sessions` is the list that a host with one open folder sends beside the others. */
export type CatalogKind = CatalogPage['kind'] | 'folder_sessions'

interface Assembly {
  instance: Host['instance']
  generation: number
  pages: object[][]
}

export const catalogTables = `
  CREATE TABLE relay_catalogs (
    host_id TEXT NOT NULL REFERENCES relay_hosts, kind TEXT NOT NULL, version INTEGER NOT NULL, items TEXT NOT NULL,
    PRIMARY KEY (host_id, kind))`

/** What each host last said that it has. A generation is shown once its last page is here, and outlasts the host. */
export class Catalogs {
  /** Lost in a restart, after which the host is refused its next page and begins again. */
  private readonly assemblies = new Map<string, Assembly>()

  constructor(private readonly dependencies: RecordDependencies) {}

  /** The items are as the host wrote them. Nothing for a kind that it has never sent. */
  find<Item = Record<string, unknown>>(hostId: string, kind: CatalogKind): Item[] | undefined {
    const sql = 'SELECT items FROM relay_catalogs WHERE host_id = ? AND kind = ?'
    const row = this.dependencies.database.find<{ items: string }>(sql, hostId, kind)
    return row && JSON.parse(row.items)
  }

  /** Rises with each complete generation, whichever instance sent it. 0 before the first. */
  versionOf(hostId: string, kind: CatalogKind): number {
    const sql = 'SELECT version FROM relay_catalogs WHERE host_id = ? AND kind = ?'
    return this.dependencies.database.figure(sql, hostId, kind)
  }

  receive({ id, instance }: Host, kind: CatalogKind, { generation, page, complete, items }: Omit<CatalogPage, 'kind'>) {
    const key = `${id} ${kind}`
    const last = this.assemblies.get(key)
    // Generations of two instances can't be compared: each counts from where it likes.
    const isNewer = last?.instance !== instance || generation > last.generation
    const assembly = !last || isNewer ? { instance, generation, pages: [] } : last
    if (generation !== assembly.generation || page !== assembly.pages.length) {
      throw new RelayRefusal(409, 'CATALOG_PAGE_UNEXPECTED', '目录同步已中断，请重新同步。')
    }
    assembly.pages.push(items)
    this.assemblies.set(key, assembly)
    if (!complete) return

    const whole = JSON.stringify(assembly.pages.flat())
    const sql = 'INSERT OR REPLACE INTO relay_catalogs VALUES (?, ?, ?, ?)'
    this.dependencies.database.run(sql, id, kind, this.versionOf(id, kind) + 1, whole)
    this.dependencies.wakeups.wakeAll()
  }
}

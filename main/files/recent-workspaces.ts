/*
 * Keeps a short list of recently used folders for each account, as one JSON file in a folder named
 * by the account key. Saving reads the list, puts the new entry in front and replaces the file,
 * all as one job in a queue, so that no save works from a list that another is about to replace.
 */
import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import * as v from 'valibot'
import type { RecentWorkspace } from '../../common/agent/index.ts'
import { writeAtomic } from '../../lib/files/write-atomic.ts'
import { type Clock, systemClock } from '../../lib/pure/clock.ts'
import { parseJson } from '../../lib/pure/records.ts'
import { SerialQueue } from '../../lib/pure/waiting/serial-queue.ts'

const limit = 12
const recordSchema = v.object({ path: v.string(), name: v.string(), usedAt: v.string() })

/** Shared, since each connection has an instance of its own on the same file. */
const saves = new SerialQueue()

export class RecentWorkspaces {
  constructor(
    private readonly root: string,
    private readonly clock: Clock = systemClock,
  ) {}

  /** The newest first. A list that can't be read is empty: it only saves the user a search. */
  async list(accountKey: string): Promise<RecentWorkspace[]> {
    // Only a failed read counts as empty. `fileOf` throws before there is a promise to catch, so a
    // bad key still rejects.
    const stored = parseJson(await readFile(this.fileOf(accountKey), 'utf8').catch(() => ''))
    return Array.isArray(stored) ? stored.filter(record => v.is(recordSchema, record)).slice(0, limit) : []
  }

  save(accountKey: string, path: string): Promise<void> {
    return saves.run(async () => {
      // Removing the same path first moves a folder to the front instead of listing it twice.
      const others = (await this.list(accountKey)).filter(record => record.path !== path)
      const newest = { path, name: basename(path), usedAt: new Date(this.clock.now()).toISOString() }
      await writeAtomic(this.fileOf(accountKey), JSON.stringify([newest, ...others].slice(0, limit)))
    })
  }

  private fileOf(accountKey: string): string {
    // An empty key, `.`, `..` or a separator would lead to another folder than the account's own
    // below `root`.
    if (/^\.{0,2}$|[/\\]/.test(accountKey)) throw new Error('The account key is not the name of a folder')
    return join(this.root, accountKey, 'workspaces.json')
  }
}

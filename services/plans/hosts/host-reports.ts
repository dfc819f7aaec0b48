/*
 * Gives typed access to what hosts have reported to the relay. Catalogue items are checked against
 * the schema of their kind, and the result is kept until the relay has another version of that
 * catalogue. Callers can compare versionOf cheaply to learn whether reading the list again is
 * worth it.
 */
import * as v from 'valibot'
import type { Catalogs } from '../../relay/catalogs.ts'

const text = v.string()
const maybeText = v.nullish(text)
/**
 * With a default, null and a missing field both come out as that default, so readers needn't tell
 * them apart.
 */
const archived = v.nullish(v.boolean(), false)

/**
 * Fields not named here are dropped from the output, so a new one has to be added before other
 * code can see it.
 */
const itemSchemas = {
  projects: v.object({ id: text, name: v.nullish(text, ''), archived }),
  sessions: v.object({
    id: text,
    former_ids: v.nullish(v.array(text), []),
    title: v.nullish(text, ''),
    project_id: maybeText,
    archived,
    status: maybeText,
  }),
  plan_runs: v.object({
    id: text,
    plan_id: text,
    state: text,
    session_id: maybeText,
    turn_id: maybeText,
    summary: v.nullish(text, ''),
    artifacts: v.nullish(v.array(v.unknown()), []),
  }),
  /** Times are Unix seconds: `finished_at` whole ones, `updated_at` when the host noted the end. */
  plan_events: v.object({
    id: text,
    project_id: maybeText,
    session_id: text,
    former_session_ids: v.nullish(v.array(text), []),
    turn_id: text,
    status: text,
    artifacts: v.nullish(v.array(text), []),
    finished_at: v.number(),
    updated_at: v.number(),
  }),
}

type Kind = keyof typeof itemSchemas
export type Reported<K extends Kind> = v.InferOutput<(typeof itemSchemas)[K]>

/** The relay's catalogues, each read once for each version. An item of the wrong shape is left out. */
export class HostReports {
  private readonly parsed = new Map<string, { version: number; items: unknown[] }>()

  constructor(private readonly catalogs: Catalogs) {}

  list<K extends Kind>(hostId: string, kind: K): Reported<K>[] {
    const version = this.versionOf(hostId, kind)
    let known = this.parsed.get(`${hostId} ${kind}`)
    // The first read has no entry, and its undefined version differs too. A catalogue that isn't
    // found is kept as an empty list.
    if (known?.version !== version) {
      const results = (this.catalogs.find(hostId, kind) ?? []).map(item => v.safeParse(itemSchemas[kind], item))
      known = { version, items: results.flatMap(result => (result.success ? [result.output] : [])) }
      this.parsed.set(`${hostId} ${kind}`, known)
    }
    // The key contains the kind, which is what makes the cast hold. Callers share this array until
    // the version changes, so they must not sort or alter it.
    return known.items as Reported<K>[]
  }

  versionOf(hostId: string, kind: Kind): number {
    return this.catalogs.versionOf(hostId, kind)
  }
}

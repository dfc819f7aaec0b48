import * as v from 'valibot'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { type StoredPlan, storedPlansOf } from './stored-plans.ts'

export const backupKey = 'plans-cloud-migration-backup-v1'

/** The service's record of one plan's move. */
export const sourceSchema = v.looseObject({ id: v.string(), state: v.string(), source_hash: v.string() })
export type MigrationSource = v.InferOutput<typeof sourceSchema>

/** By local plan. */
export type Sources = Map<string, MigrationSource>

/** Every request is written here before it is sent, and is never built a second time. */
export interface MigrationJournal {
  /** Shows the service that an acknowledgement comes from the installation that imported the plan. */
  proof: string
  installation_id: string
  /** By local plan. */
  imports: Record<string, { source: StoredPlan }>
  /** By migration and stage. */
  acks: Record<string, object>
}

export function sourcesOf(state: unknown): Sources {
  const entries = Object.entries(fieldsOf(fieldsOf(state).sources))
  return new Map(entries.flatMap(([id, source]) => (v.is(sourceSchema, source) ? [[id, source] as const] : [])))
}

export function pendingPlans(workspace: unknown, sources: Sources): StoredPlan[] {
  return storedPlansOf(workspace).filter(({ id }) => sources.get(String(id))?.state !== 'server_owned')
}

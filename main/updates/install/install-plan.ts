import { readdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import * as v from 'valibot'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { unlessMissing } from '../../../lib/system-error.ts'

/** Zero and negative numbers would address whole groups of processes. */
const pid = integerFrom(1)

/** Loose, since a helper of another version may keep more in it. */
const planSchema = v.looseObject({
  id: v.optional(v.string()),
  target: v.string(),
  userData: v.string(),
  version: v.string(),
  oldVersion: v.string(),
  nonce: v.string(),
  phase: v.picklist([
    'created',
    'prepared',
    'cancelled',
    'replacing',
    'installing',
    'launching',
    'confirmed',
    'complete',
    'rolled-back',
    'rollback-failed',
    'installer-stuck',
  ]),
  parentPID: pid,
  helperPID: v.optional(pid),
  launchedPID: v.optional(pid),
})

export type InstallPlan = v.InferOutput<typeof planSchema>
export type InstallPhase = InstallPlan['phase']

export const planPathIn = (folder: string) => join(folder, 'plan.json')
export const healthMarkerBeside = (planPath: string) => join(dirname(planPath), 'healthy.json')

export async function readPlan(path: string): Promise<InstallPlan> {
  return v.parse(planSchema, JSON.parse(await readFile(path, 'utf8')))
}

/** A plan that can't be read counts as absent: nothing can be finished or undone by it. */
export function findPlan(path: string): Promise<InstallPlan | undefined> {
  return readPlan(path).catch(() => undefined)
}

/** The application may write only while no helper runs. */
export function writePlan(path: string, plan: InstallPlan): Promise<void> {
  return writeAtomic(path, JSON.stringify(plan))
}

export async function listTransactionFolders(root: string, idPattern: RegExp): Promise<string[]> {
  const names = (await unlessMissing(readdir(root))) ?? []
  return names.filter(name => idPattern.test(name)).map(name => join(root, name))
}

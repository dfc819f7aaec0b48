/*
 * Moves one account's local plans to the cloud service in a single attempt. `run` lays the ground
 * first (capabilities, journal, backup, a quiet scheduler), then takes each pending plan through
 * its import, a comparison with the service's copy and up to three acknowledgements, until the
 * state is `server_owned`. Two stored records let a later attempt resume: the journal holds
 * requests as they were first built, and the map of sources holds the state that the service last
 * reported. A request enters the journal before it is sent, and a state is stored as soon as it is
 * answered.
 */
import { randomBytes } from 'node:crypto'
import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import type { Fence } from '../../../common/fence.ts'
import type { PlanTarget } from '../../../common/plans/index.ts'
import type { PlanIdentity } from '../../../common/remote/index.ts'
import { lookUp } from '../../../lib/pure/records.ts'
import { type AccountClient, planMigrationRequest } from '../../account/index.ts'
import { type CloudPlansService, readAnswer } from '../cloud/cloud-plans-service.ts'
import { migrationStateKey } from '../local/plan-executions.ts'
import { workspaceKey } from '../local/plan-workspace.ts'
import type { LocalPlanScheduler } from '../scheduler/local-plan-scheduler.ts'
import type { RunEndDependencies } from '../scheduler/run-end.ts'
import { legacyPlanToCloudConfig, withoutLostPlaces } from './legacy-config.ts'
import {
  backupKey,
  type MigrationJournal,
  type MigrationSource,
  pendingPlans,
  type Sources,
  sourceSchema,
  sourcesOf,
} from './migration-records.ts'
import { reconcileMigration } from './settle-run.ts'
import { canonicalPlanJson, hashPlanJson, mergedWithBackup, type StoredPlan } from './stored-plans.ts'

export interface MigrationDependencies extends RunEndDependencies {
  account: AccountClient
  service: CloudPlansService
  scheduler: Pick<LocalPlanScheduler, 'quiesceForCloud'>
  planIdentity(): Promise<PlanIdentity | null | undefined>
  installationId(): Promise<string | undefined>
  report(failure: unknown): void
}

/** What is there before the first plan moves. */
interface Ground {
  journal: MigrationJournal
  backup: unknown
  /**
   * Absent where `planIdentity` gave nothing. An import built then carries `node_id: null`, and no
   * host token is at hand.
   */
  identity?: PlanIdentity
  computer?: PlanTarget
}

/**
 * Imports and acknowledgements are answered in the same shape, so `send` reads both with this.
 */
const receiptSchema = v.object({ result: sourceSchema })
const copySchema = v.object({ source: v.unknown(), source_hash: v.string() })

/** One attempt to move all plans of one account. Every wait goes through the fence. See README.md. */
export class MigrationPass {
  /**
   * Filled by `readPending`, which `run` calls before the first `move`. Without that, plans
   * already imported would look new.
   */
  private sources: Sources = new Map()

  constructor(
    private readonly dependencies: MigrationDependencies,
    private readonly owner: string,
    private readonly fence: Fence,
  ) {}

  /**
   * Writes nothing to the store, so it also serves callers who only want to count what is left.
   */
  async readPending(): Promise<StoredPlan[]> {
    const workspace = await this.read(workspaceKey)
    this.sources = sourcesOf(await this.read(migrationStateKey))
    return pendingPlans(workspace, this.sources)
  }

  /** Returns how many plans remain. */
  async run(): Promise<number> {
    // Comes before the plans are read, so that the list shows the workspace as it is after the
    // scheduler was quiesced.
    const ground = await this.prepare()
    let remaining = 0
    for (const plan of await this.readPending()) {
      // One plan's failure is reported and leaves `hasMoved` undefined, which counts the plan as
      // remaining, and the loop goes on. `fence.check` comes first: if it throws, the whole pass
      // ends and nothing is reported for the plan.
      const hasMoved = await this.move(plan, ground).catch(failure => {
        this.fence.check()
        this.dependencies.report(failure)
      })
      if (!hasMoved) remaining++
    }
    return remaining
  }

  private async prepare(): Promise<Ground> {
    const { fence, owner } = this
    const { service, drafts, scheduler, planIdentity } = this.dependencies
    const { writable, migration_enabled, automatic_migration_v1 } = await fence.after(service.capabilities())
    // Checked before the journal and backup are written and the scheduler is quiesced, so a
    // service that isn't ready leaves the local plans as they were.
    if (!writable || !migration_enabled || !automatic_migration_v1) {
      throw new DesktopError('PLAN_MIGRATION_DISABLED', '等待云端自动迁移服务。')
    }
    const stored = (await fence.after(drafts.migrationJournal('read', undefined, owner))) as MigrationJournal | null
    const identity = (await fence.after(planIdentity())) ?? undefined
    const journal = stored ?? (await this.createJournal(identity))
    // Copied only when no backup is stored, so later attempts keep the first one. Its hash goes
    // into the first acknowledgement's evidence.
    const backup = (await this.read(backupKey)) ?? (await this.write(backupKey, await this.read(workspaceKey)))
    await fence.after(scheduler.quiesceForCloud(owner))
    const targets = identity ? await fence.after(service.targets()) : []
    return { journal, backup, identity, computer: targets.find(({ id }) => id === identity?.node_id) }
  }

  private async createJournal(identity: PlanIdentity | undefined): Promise<MigrationJournal> {
    const installation_id = (await this.fence.after(this.dependencies.installationId())) || identity?.installation_id
    if (!installation_id) throw new Error('PLAN_INSTALLATION_UNAVAILABLE')
    // The 32 bytes become 64 hex digits. The journal is stored before the proof is first sent,
    // since later attempts must show the same one.
    const journal = { proof: randomBytes(32).toString('hex'), installation_id, imports: {}, acks: {} }
    await this.writeJournal(journal)
    return journal
  }

  private async move(stored: StoredPlan, ground: Ground): Promise<boolean> {
    const plan = await this.fence.after(reconcileMigration(this.dependencies, this.owner, stored))
    if (!plan) return false
    const id = String(plan.id)
    const merged = mergedWithBackup(plan, ground.backup)
    // A plan with a stored state skips the import. A new answer is kept at once, so that an
    // interruption from here on resumes at the acknowledgements.
    let source = this.sources.get(id) ?? (await this.keep(id, await this.import(id, merged, ground)))
    // Looked up after the import, which may just have added the entry. A state without an entry
    // means that this journal didn't import the plan: the merged local plan is then compared, and
    // the host token replaces the proof.
    const sent = lookUp(ground.journal.imports, id)
    await this.verifyCopy(source, sent?.source ?? merged)
    for (const [from, stage, evidence] of stagesWith(ground.backup)) {
      // Walks the stages once, in order. A source at `legacy_quiesced` skips the first, then
      // passes the second and third in the same call. A state that fits no stage stays as it is.
      if (source.state !== from) continue
      const { state } = await this.acknowledge(source, { stage, evidence }, ground, sent !== undefined)
      source = await this.keep(id, { ...source, state })
    }
    return source.state === 'server_owned'
  }

  private async import(id: string, source: StoredPlan, { journal, identity, computer }: Ground) {
    const { installation_id, proof } = journal
    let body = lookUp(journal.imports, id)
    // A journaled request is sent again unchanged. Built anew, its config could differ, as it
    // depends on the plan and the computer's current target.
    if (!body) {
      const config = withoutLostPlaces(legacyPlanToCloudConfig(source, identity?.node_id ?? installation_id), computer)
      // Rests on the installation and the local plan id alone, so it doesn't change with the
      // plan's content.
      const operation_id = `import_${hashPlanJson([installation_id, id])}`
      const request = {
        operation_id,
        installation_id,
        node_id: identity?.node_id ?? null,
        legacy_plan_id: id,
        source,
        config,
      }
      await this.addToJournal(journal, { imports: { ...journal.imports, [id]: request } })
      body = request
    }
    return this.send({ id: null, body, credential: proof })
  }

  private async verifyCopy({ id, source_hash }: MigrationSource, plan: StoredPlan): Promise<void> {
    const copy = await this.fence.after(this.dependencies.service.request(copySchema, `/migrations/${id}/source`))
    // Member order is ignored here: `{a: 1, b: 2}` and `{b: 2, a: 1}` count as equal.
    if (copy.source_hash !== source_hash || canonicalPlanJson(copy.source) !== canonicalPlanJson(plan)) {
      throw new Error('PLAN_MIGRATION_SOURCE_CHANGED')
    }
  }

  private async acknowledge(
    { id, source_hash }: MigrationSource,
    { stage, evidence }: { stage: string; evidence: object },
    { journal, identity }: Ground,
    isOwnImport: boolean,
  ) {
    // For a source `m1` and stage `legacy_quiesced` this gives `m1_legacy_quiesced`, and the
    // operation id `auto_ack_m1_legacy_quiesced`.
    const key = `${id}_${stage}`
    const body = journal.acks[key] ?? { operation_id: `auto_ack_${key}`, source_hash, stage, evidence }
    if (!journal.acks[key]) await this.addToJournal(journal, { acks: { ...journal.acks, [key]: body } })
    const credential = isOwnImport ? journal.proof : identity?.host_token
    if (!credential) throw new Error('PLAN_SOURCE_HOST_UNAVAILABLE')
    return this.send({ id, body, credential, isHostToken: !isOwnImport })
  }

  private async send(call: Parameters<typeof planMigrationRequest>[1]): Promise<MigrationSource> {
    return readAnswer(receiptSchema, await this.fence.after(planMigrationRequest(this.dependencies.account, call)))
      .result
  }

  private async keep(id: string, source: MigrationSource): Promise<MigrationSource> {
    this.sources.set(id, source)
    await this.write(migrationStateKey, { sources: Object.fromEntries(this.sources) })
    return source
  }

  /** What couldn't be written must not ride along with the next plan's entry as if it had been sent. */
  private async addToJournal(journal: MigrationJournal, entries: Partial<MigrationJournal>): Promise<void> {
    await this.writeJournal({ ...journal, ...entries })
    // Changes the object that `Ground` shares, so `move` finds the new import, and the next plan's
    // write includes it.
    Object.assign(journal, entries)
  }

  private async writeJournal(journal: MigrationJournal): Promise<void> {
    await this.fence.after(this.dependencies.drafts.migrationJournal('write', journal, this.owner))
  }

  private read(key: string): Promise<unknown> {
    return this.fence.after(this.dependencies.drafts.action({ kind: 'read', key }))
  }

  private async write(key: string, value: unknown): Promise<unknown> {
    await this.fence.after(this.dependencies.drafts.action({ kind: 'write', key, value }))
    return value
  }
}

/** From which state to which, and with what evidence. */
function stagesWith(backup: unknown): [string, string, object][] {
  // Each row ends in the state where the next begins. `move` goes through them only once, so their
  // order matters.
  return [
    ['imported_inactive', 'legacy_quiesced', { scheduler_disabled: true, backup_sha256: hashPlanJson(backup) }],
    ['legacy_quiesced', 'inflight_reconciled', { active_executions: 0, unknown_executions: 0 }],
    [
      'inflight_reconciled',
      'server_owned',
      { automatic_v1: true, source_verified: true, unresolved_issues_paused: true },
    ],
  ]
}

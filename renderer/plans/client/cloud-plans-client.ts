/*
 * Reads plans from the service and changes them one at a time, keeping track of a change whose
 * answer was lost. `submit` writes the operation to the journal, sends it, and clears the journal
 * after a matching receipt or a final refusal. Otherwise the entry stays and blocks further
 * changes until `recover` has found out what became of it. Both hold the `busy` flag meanwhile;
 * reads don't take it.
 */
import * as v from 'valibot'
import {
  type CloudPlan,
  type PlanCapabilities,
  planCapabilitiesSchema,
  plansContract,
} from '../../../common/plans/index.ts'
import { dropMisfits } from '../../../lib/pure/drop-misfits.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { PlanRequestError, unreadableAnswer } from './plan-request-error.ts'
import {
  type CloudPlansSnapshot,
  type PendingPlanOperation,
  pageSchemas,
  pendingOperationSchema,
  planDraftKeys,
  snapshotSchema,
} from './records.ts'

interface CloudPlansDependencies {
  /** `path` lies below `/plans/v1`. */
  request(path: string, method: 'GET' | PendingPlanOperation['method'], body?: object): Promise<unknown>
  /**
   * `submit` sends as soon as `write` has resolved, so by then the value must be kept.
   */
  storage: { read(key: string): Promise<unknown>; write(key: string, value: unknown): Promise<unknown> }
  id(): string
}

/** Stores what follows from an operation's result. The journal is cleared only afterwards, so a crash loses neither. */
export type KeepResult = (path: string, result: unknown) => Promise<void>

/**
 * Where paging stops. It is checked before each request, so the last page may pass it: 950 plans
 * and a page of 100 make 1050.
 */
const mostPlans = 1000
/**
 * After these statuses the operation counts as not applied and leaves the journal. 429 and the 5xx
 * are absent, because after them the outcome counts as unknown.
 */
const finalRefusals = [400, 403, 404, 409, 422]

/** The plans service, with a copy for offline use, and a journal that holds the one change whose outcome is unknown. */
export class CloudPlansClient {
  /**
   * Guards this client alone and is gone with it; what outlasts it is the journal.
   */
  private busy = false

  constructor(private readonly dependencies: CloudPlansDependencies) {}

  async get<Schema extends v.GenericSchema>(path: string, schema: Schema): Promise<v.InferOutput<Schema>> {
    return readAnswer(schema, await this.dependencies.request(path, 'GET'))
  }

  /**
   * For a key without a value `read` must give null, as `v.nullable` doesn't let undefined
   * through. Content that doesn't fit throws, so damage isn't mistaken for an empty store.
   */
  async readStored<Schema extends v.GenericSchema>(key: string, schema: Schema): Promise<v.InferOutput<Schema> | null> {
    const stored = v.safeParse(v.nullable(schema), await this.dependencies.storage.read(key))
    if (!stored.success) throw new PlanRequestError('本机保存的计划记录已损坏，无法读取。')
    return stored.output
  }

  /** For what is only a copy of something in memory or at the service: the page works without it. */
  async store(key: string, value: unknown): Promise<void> {
    await this.dependencies.storage.write(key, value).catch(() => {})
  }

  cache(): Promise<CloudPlansSnapshot | null> {
    return this.readStored(planDraftKeys.cache, snapshotSchema)
  }

  /**
   * A cleared journal still holds a record, `{ cleared_operation_id }`, which doesn't fit the
   * schema and so reads as null. A failed read rejects, so `submit` doesn't take it for an empty
   * journal.
   */
  async pending(): Promise<PendingPlanOperation | null> {
    const stored = await this.dependencies.storage.read(planDraftKeys.pending)
    return v.is(pendingOperationSchema, stored) ? stored : null
  }

  /**
   * Capabilities come first, so that a disabled service or another contract ends the refresh
   * before anything else is asked. The copy is written once all parts have arrived; a failure
   * midway leaves the earlier one whole.
   */
  async refresh(): Promise<{ capabilities: PlanCapabilities; cache: CloudPlansSnapshot }> {
    const capabilities = await this.get('/capabilities', planCapabilitiesSchema)
    if (capabilities.contract !== plansContract || !capabilities.enabled) {
      throw new PlanRequestError('云端计划正在准备中。', 'PLANS_DISABLED')
    }
    const { items: targets } = await this.get('/targets', pageSchemas.targets)
    const { items, revision } = await this.readPlans()
    const { items: proposals } = await this.get('/proposals', pageSchemas.proposals)
    const cache = { items, proposals, targets, revision, at: Date.now() }
    await this.store(planDraftKeys.cache, cache)
    return { capabilities, cache }
  }

  submit(path: string, body: object, method: PendingPlanOperation['method'] = 'POST', keep?: KeepResult) {
    return this.alone('有一项计划操作正在处理。', async () => {
      if (await this.pending()) throw new PlanRequestError('请先核对上一次计划操作。')
      const operation = { path, method, body: { ...body, operation_id: this.dependencies.id() } }
      // Must come before the request: if the app stops while waiting, `recover` still finds the id
      // to ask for. If this write fails, nothing is sent.
      await this.dependencies.storage.write(planDraftKeys.pending, operation)
      return this.send(operation, keep)
    })
  }

  /** Settles the journal's operation. Returns null when there is none. */
  recover(keep?: KeepResult) {
    return this.alone('正在核对计划操作。', async () => {
      const operation = await this.pending()
      if (!operation) return null
      let receipt: unknown
      try {
        receipt = await this.dependencies.request(`/operations/${operation.body.operation_id}`, 'GET')
      } catch (error) {
        // The service doesn't know the id, so the operation goes out again unchanged, under the
        // same id. An unreadable 404 has no status and is thrown on instead.
        if (statusOf(error) === 404) return this.send(operation, keep)
        throw error
      }
      // A receipt with the status `accepted` isn't enough: the entry stays, and can be asked for
      // again later.
      if (!confirms(receipt, operation)) throw new PlanRequestError('原操作仍在核对。')
      return this.settle(operation, receipt, keep)
    })
  }

  private async readPlans(): Promise<{ items: CloudPlan[]; revision: number }> {
    let page = await this.readPlansPage('')
    // `items` is the first page's own array and grows below. `revision` stays that of the first
    // page, even if a later page brings another.
    const { items, revision } = page
    // An empty page that names a next one would be followed for ever.
    while (page.next_cursor && page.items.length > 0 && items.length < mostPlans) {
      page = await this.readPlansPage(`&before=${encodeURIComponent(page.next_cursor)}`)
      items.push(...page.items)
    }
    return { items, revision }
  }

  private async readPlansPage(query: string) {
    const page = await this.dependencies.request(`/plans?limit=100${query}`, 'GET')
    // Checked ahead of the schema, so that another contract is reported as such and not as an
    // unreadable answer.
    if (fieldsOf(page).contract !== plansContract) throw new PlanRequestError('计划服务版本不兼容。')
    return readAnswer(pageSchemas.plans, page)
  }

  private async send(operation: PendingPlanOperation, keep?: KeepResult): Promise<unknown> {
    const receipt = await this.dependencies
      .request(operation.path, operation.method, operation.body)
      .catch(async error => {
        // An error without a status counts as 0, which isn't in the list, so its operation stays
        // pending.
        if (finalRefusals.includes(statusOf(error) ?? 0)) await this.clearPending(operation)
        throw error
      })
    if (!confirms(receipt, operation)) throw new PlanRequestError('计划操作结果尚未确认。')
    return this.settle(operation, receipt, keep)
  }

  private async settle(operation: PendingPlanOperation, receipt: unknown, keep?: KeepResult): Promise<unknown> {
    const { result } = fieldsOf(receipt)
    // If `keep` fails, the entry stays and `recover` passes the result on again. It can therefore
    // be called twice for one operation and must bear that.
    await keep?.(operation.path, result)
    await this.clearPending(operation)
    return result
  }

  private async clearPending({ body }: PendingPlanOperation): Promise<void> {
    await this.dependencies.storage.write(planDraftKeys.pending, { cleared_operation_id: body.operation_id })
  }

  private async alone(refusal: string, work: () => Promise<unknown>): Promise<unknown> {
    // No `await` lies between the check and the assignment, so two calls can't both pass. The
    // second is refused, not queued.
    if (this.busy) throw new PlanRequestError(refusal)
    this.busy = true
    try {
      // The `await` matters: with a bare `return work()` the `finally` would lower the flag while
      // the work is still running.
      return await work()
    } finally {
      this.busy = false
    }
  }
}

function readAnswer<Schema extends v.GenericSchema>(schema: Schema, answer: unknown): v.InferOutput<Schema> {
  // The return value isn't used: whatever is dropped must be gone from `answer` itself before the
  // schema judges the rest.
  dropMisfits(schema, answer)
  const parsed = v.safeParse(schema, answer)
  if (!parsed.success) throw unreadableAnswer()
  return parsed.output
}

const statusOf = (error: unknown) => (error instanceof PlanRequestError ? error.status : undefined)

/**
 * The id is compared so that another operation's receipt can't settle this one.
 */
function confirms(receipt: unknown, { body }: PendingPlanOperation): boolean {
  const { contract, operation_id, status } = fieldsOf(receipt)
  return contract === plansContract && operation_id === body.operation_id && status === 'applied'
}

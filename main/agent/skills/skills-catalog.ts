/*
 * Answers list and detail requests one at a time over a runtime that is either borrowed from the
 * open session or created here. Each request reads its context, reuses or replaces the attachment,
 * and gets a `check` to call after slow steps. A listing maps new ids to metadata and file
 * identities, and a detail request must name an id and the generation of that listing. Detaching
 * or a reported change raises the epoch and drops the listing, so work in progress fails as stale.
 */
import type { SkillDetail, SkillsRequest, SkillsSnapshot } from '../../../common/agent/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import type { RuntimeClient } from '../runtime-client.ts'
import { checkSkillUnchanged, readSkillBody, readSkillIdentity, type SkillIdentity, staleSkills } from './skill-file.ts'

export interface SkillContext {
  /** Differs for another account, project, session, folder or model. */
  key: string
  cwd: string
  /** The open session's runtime, when it is up. */
  client: RuntimeClient | null
  /** Starts a runtime, which the caller then stops. */
  create(): Promise<RuntimeClient>
}

interface SkillsDependencies {
  readContext(request: SkillsRequest): Promise<SkillContext>
  newId(): string
  report(failure: unknown): void
}

/**
 * The runtime in use and the context it was attached for. A null `context.client` means that the
 * catalog created `client` and has to stop it.
 */
interface Attachment {
  context: SkillContext
  client: RuntimeClient
  subscriptions: (() => void)[]
}

/** One request's way to the runtime. `check` fails once its result would belong to the past. */
interface Visit extends Attachment {
  check(): Promise<void>
}

const isSameContext = (a: SkillContext, b: SkillContext) => a.key === b.key && a.client === b.client

/** Lists the skills of a folder. The page names a skill by an id of that listing, and never by a path. */
export class SkillsCatalog {
  readonly events = new Emitter<{ change: [] }>()
  private readonly queue = new SerialQueue()
  private attached: Attachment | undefined
  /**
   * An id with an undefined identity is a listed skill whose file could not be identified.
   */
  private listing: { snapshot: SkillsSnapshot; identities: Map<string, SkillIdentity | undefined> } | undefined
  /**
   * Raised whenever earlier results stop being valid. Work that awaits something compares it with
   * the value it saw before.
   */
  private epoch = 0

  constructor(private readonly dependencies: SkillsDependencies) {}

  action(request: SkillsRequest): Promise<SkillsSnapshot | SkillDetail> {
    // The queue keeps two requests from attaching at once or replacing each other's listing
    // halfway.
    return this.queue.run(async () => {
      const visit = await this.visit(request)
      return request.kind === 'list' ? this.list(visit, request) : this.detail(visit, request)
    })
  }

  /** It can be used again. A runtime that is being started stops before this returns. */
  async close(): Promise<void> {
    // The detach does not wait for the queue. It raises the epoch while a start may still be
    // pending, so `attach` stops that runtime when it arrives, and `idle` then waits for this to
    // happen.
    await this.detach()
    await this.queue.idle()
  }

  private async visit(request: SkillsRequest): Promise<Visit> {
    const { readContext } = this.dependencies
    const context = await readContext(request)
    const attached = this.attached && isSameContext(this.attached.context, context) ? this.attached : undefined
    const attachment = attached ?? (await this.attach(context))
    // Read only after `attach`, which detaches first and so raises the epoch itself. An earlier
    // value would make each newly attached visit stale.
    const { epoch } = this
    const check = async () => {
      // The context is read again, as the user may have moved to another session without any event
      // reaching this class.
      const isSame = isSameContext(await readContext(request), context)
      if (!isSame || this.attached !== attachment || this.epoch !== epoch) throw staleSkills()
    }
    return { ...attachment, check }
  }

  private async list({ client, context, check }: Visit, request: SkillsRequest & { kind: 'list' }) {
    const { newId } = this.dependencies
    const { cwd } = context
    const found = await listFolder(client, cwd, request.forceReload ?? false)
    // Checked before a missing folder is reported, so that an answer from an outdated context
    // counts as stale instead.
    await check()
    if (!found) throw new DesktopError('SKILL_CONTEXT_MISSING', '原生运行时未返回当前目录。')

    const skills = found.skills.map(metadata => ({ id: newId(), metadata }))
    const identities = new Map<string, SkillIdentity | undefined>()
    // A skill without a readable file is still listed, and says so when it is opened.
    for (const { id, metadata } of skills)
      identities.set(id, await readSkillIdentity(metadata.path).catch(() => undefined))
    // Reading the identities took time as well. Nothing is awaited between this check and storing
    // the listing, so an outdated one is never kept.
    await check()
    const snapshot = { generation: newId(), cwd, userContext: !request.projectId, skills, errors: found.errors }
    this.listing = { snapshot, identities }
    return snapshot
  }

  private async detail({ client, context, check }: Visit, { id, generation }: SkillsRequest & { kind: 'detail' }) {
    // An older generation finds no listing here, even if the page still shows its ids.
    const listing = this.listing?.snapshot.generation === generation ? this.listing : undefined
    const entry = listing?.snapshot.skills.find(skill => skill.id === id)
    if (!entry) throw staleSkills()
    const identity = listing?.identities.get(id)
    if (!identity) throw new DesktopError('SKILL_BODY_UNAVAILABLE', '此技能的本地正文不可读取，请刷新目录后重试。')

    // A changed file fails here, before the runtime is made to reload.
    await checkSkillUnchanged(identity)
    const found = await listFolder(client, context.cwd, true)
    await check()
    // The skill must still be described exactly as it was listed, so a switched `enabled` flag is
    // enough to refuse it. The comparison also depends on the order of the keys.
    if (!found?.skills.some(skill => JSON.stringify(skill) === JSON.stringify(entry.metadata))) throw staleSkills()
    const body = await readSkillBody(identity)
    await check()
    return { generation, entry, ...body }
  }

  private async attach(context: SkillContext): Promise<Attachment> {
    await this.detach()
    // Taken after the detach, so a difference after the start means that something else has
    // detached meanwhile.
    const { epoch } = this
    const client = context.client ?? (await context.create())
    if (this.epoch !== epoch) {
      // This runtime was never put in `attached`, so no detach could have stopped it. A borrowed
      // one is left running.
      if (!context.client) await client.stop()
      throw staleSkills()
    }
    const subscriptions = [
      client.events.on('notification', ({ method }) => {
        if (method !== 'skills/changed') return
        this.invalidate()
        this.events.emit('change')
      }),
      client.events.on('disconnected', () => this.detach().catch(this.dependencies.report)),
    ]
    this.attached = { context, client, subscriptions }
    return this.attached
  }

  private async detach(): Promise<void> {
    const { attached } = this
    // Cleared before anything is awaited, so a second detach finds nothing and does not stop the
    // runtime twice.
    this.attached = undefined
    this.invalidate()
    // Unsubscribing comes before the stop, so the disconnect that the stop may cause does not lead
    // back here.
    for (const unsubscribe of attached?.subscriptions ?? []) unsubscribe()
    if (attached && !attached.context.client) await attached.client.stop()
  }

  private invalidate(): void {
    // The epoch fails requests that are under way, and the missing listing fails detail requests
    // that come later.
    this.epoch++
    this.listing = undefined
  }
}

async function listFolder(client: RuntimeClient, cwd: string, forceReload: boolean) {
  const { data } = await client.request('skills/list', { cwds: [cwd], forceReload })
  // The folder must match character for character. Without a match the result is undefined, which
  // the callers handle.
  return data.find(listing => listing.cwd === cwd)
}

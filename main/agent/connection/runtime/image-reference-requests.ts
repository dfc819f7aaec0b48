/*
 * Answers the runtime's image requests by passing them to the imageReferences dependency, guarded
 * by checks that turn, account and settings are still those the runtime was started with. Serving
 * a request turns its result or error into a reply and a trace record. The runtime's own id and
 * the thread id together name the holder of an upload, and release must build the same name to
 * give it back.
 */
import { DesktopError } from '../../../../common/errors/index.ts'
import { rpcErrorCodes, type ServerRequest } from '../../../../common/runtime/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { fieldsOf, matches } from '../../../../lib/pure/records.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { createTraceContext, errorFingerprint, logEvent } from '../../../core/index.ts'
import { checkImageFilesConfig, type ModelSettings } from '../../launch/model-settings.ts'
import { respondIfWanted } from '../../request-host.ts'
import type { RuntimeClient } from '../../runtime-client.ts'
import type { ConnectionContext } from '../context.ts'
import { outcomeOf } from './runtime-observations.ts'

type Coordination = ServerRequest<'imageReference/coordinate'>

/**
 * Operations missing here are traced under the stage 'cache'.
 */
const stages: Record<string, string> = { acquire: 'acquire', commit: 'bind' }
/**
 * Only these names reach the log as they are; anything else is written as 'unknown'.
 */
const operations = ['acquire', 'commit', 'invalidate', 'release']

/** Answers one runtime's questions about images that it wants to upload to the provider only once. */
export class ImageReferenceRequests {
  /**
   * One id per instance, so the same thread under a later runtime is a different holder.
   */
  private readonly runtimeId = newId()
  private readonly threads = new Set<string>()

  constructor(
    private readonly context: ConnectionContext,
    private readonly client: RuntimeClient,
    private readonly settings: ModelSettings,
  ) {}

  /** Always answers, and never rejects. */
  async serve({ id, params }: Coordination): Promise<void> {
    // Tolerates a missing request so that the trace can still be written. coordinate then rejects
    // on it, and the catch below answers.
    const { operation, turnId, image } = params.request ?? {}
    const trace = createTraceContext()
    const startedAt = performance.now()
    const record = (code?: string, more = {}) => {
      const place = { module: 'image_reference', stage: stages[operation] ?? 'cache' }
      const file = { file_type: 'image', size_bucket: sizeBucket(image?.bytes) }
      const attributes = { ...place, ...file, conversation_id: params.threadId, turn_id: turnId, ...more }
      trace.record({
        event_name: 'image.reference.result',
        ...outcomeOf(code),
        duration_ms: performance.now() - startedAt,
        attributes,
      })
    }
    try {
      this.client.respond(id, { result: await this.coordinate(params) })
      record()
    } catch (error) {
      // The reply and the logs get this code instead of the raw message.
      const code = codeOf(error)
      const failure = { operation: operations.includes(operation) ? operation : 'unknown', code }
      record(code, { reason_code: code, fingerprint: errorFingerprint(error) })
      logEvent('image-reference-failed', failure)
      this.context.diagnostic({ event: 'image-reference-failed', ...failure })
      respondIfWanted(this.client, id, undefined, { code: rpcErrorCodes.refused, message: code })
    }
  }

  /** The uploads that one thread, or the whole runtime, had begun are free for others. */
  release(threadId?: string): void {
    for (const id of threadId ? [threadId] : this.threads) {
      // Must match the runtime name that coordinate passes: id 'r1' and thread 't1' give 'r1:t1'.
      this.context.dependencies.imageReferences?.releaseRuntime(`${this.runtimeId}:${id}`)
    }
  }

  private async coordinate({ threadId, request: { turnId, ...request } }: Coordination['params']) {
    const { context, settings } = this
    const { owner } = context
    const check = await this.checkerFor(threadId, turnId)
    await check()
    const { imageReferences } = context.dependencies
    if (!imageReferences) throw new Error('IMAGE_REF_HOST_UNAVAILABLE')
    // Noted before the cache is asked, so a request that fails midway is covered by a release of
    // the whole runtime.
    this.threads.add(threadId)
    const caller = { owner, provider: settings.url, model: settings.model, credential: settings.apiKey }
    // The cache gets the check as well, so it can repeat it during its own work. The turn id has
    // been taken out of the request by now.
    const result = await imageReferences.handle({ ...caller, runtime: `${this.runtimeId}:${threadId}`, check }, request)
    // The turn may have ended or the account changed while the cache worked. The result is then
    // withheld and the runtime gets the error.
    await check()
    return result
  }

  private async checkerFor(threadId: string, turnId: string): Promise<() => Promise<void>> {
    const { context, client, settings } = this
    const { models, serviceOrigin } = context.dependencies
    const { owner } = context
    // Taken before the first await, so a change during the lookup of a sub-agent is noticed too.
    const scope = context.scope()
    const target = threadId === context.state.threadId ? context : await context.subAgents?.requestNode(threadId)
    const checkFresh = () => {
      // Read anew at each check. A thread that is not found has no state and so counts as stale.
      const state = target?.state
      const isRunning = state?.threadId === threadId && state.status === 'running' && state.turnId === turnId
      if (!scope.holds || context.client !== client || !turnId || !isRunning) throw new Error('IMAGE_REF_STALE')
    }
    return async () => {
      checkFresh()
      if ((await context.authorize()) !== owner) throw new Error('IMAGE_REF_STALE')
      const current = await (models.readImageReferenceSettings
        ? models.readImageReferenceSettings(owner)
        : models.read(owner))
      // Repeated because the turn may have ended during the two awaits above.
      checkFresh()
      // Compared as exact strings, so even a trailing slash in the url counts as another provider.
      const isSame = current?.apiKey === settings.apiKey && current.url === settings.url
      if (!isSame || !checkImageFilesConfig(current, serviceOrigin)) throw new Error('IMAGE_REF_DISABLED')
    }
  }
}

/**
 * Lets through only codes of a fixed shape, so free text cannot reach the reply: 'IMAGE_REF_STALE'
 * stays, while an Error('disk full') becomes 'IMAGE_REF_UNAVAILABLE'.
 */
function codeOf(error: unknown): string {
  if (error instanceof DesktopError && matches(error.code, /^[A-Z][A-Z_]{1,80}$/)) return error.code
  const { message } = fieldsOf(error)
  return matches(message, /^IMAGE_REF_[A-Z_]{1,64}$/) ? message : 'IMAGE_REF_UNAVAILABLE'
}

/** The diagnostics get a class of sizes, never the size that could tell one image from another. */
function sizeBucket(bytes: unknown): string {
  // The negated comparison catches NaN as well as negative numbers; bytes < 0 would miss NaN.
  if (typeof bytes !== 'number' || !(bytes >= 0)) return 'unknown'
  if (bytes < MiB) return 'small'
  // The lower bound belongs to each class: exactly 1 MiB is medium and exactly 10 MiB is large.
  return bytes < 10 * MiB ? 'medium' : 'large'
}

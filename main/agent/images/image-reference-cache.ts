/*
 * Decides whether a runtime can reuse an uploaded image, has to wait, or gets a lease to upload
 * it. A request is parsed, mapped to a scope and run in that scope's lane, where a stored
 * reference is loaded and expired leases are dropped before the operation itself. A caller
 * acquires, uploads on its own, then commits or releases with the same lease. References live in
 * memory and in files, but leases in memory only, so a restart forgets them.
 */
import { imageReferenceLimits } from '../../../common/image-reference-limits.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { keepNewest } from '../../../lib/pure/ring.ts'
import { KeyedQueue } from '../../../lib/pure/waiting/keyed-queue.ts'
import {
  type ImageReferenceRequest,
  type ProviderImageReference,
  parseImageReferenceRequest,
  validateImageReference,
} from './image-references.ts'
import { ReferenceFiles, type ReferenceFilesDependencies, type ReferencePlace } from './reference-files.ts'

export interface ImageReferenceContext {
  owner: string
  /** The model settings' URL. */
  provider: string
  model: string | null
  credential: string
  /** Names the connection and its thread. */
  runtime: string
  /** Throws when the request has gone stale, or references were switched off. */
  check(): void | Promise<void>
}

export type ImageReferenceAnswer =
  | { status: 'hit'; reference: ProviderImageReference }
  | { status: 'wait'; retryAfterMs: number }
  | { status: 'lease'; lease: string; expiresAt: number }
  | { status: 'committed'; persisted: boolean }
  | { status: 'released' | 'invalidated' | 'unchanged' }

/** The right to upload one image. */
interface Lease {
  id: string
  runtime: string
  expiresAtMs: number
}

type Call = ImageReferenceRequest & ImageReferenceContext & ReferencePlace

const maxEntries = 10_000
/**
 * Counted over the whole cache, not for each runtime.
 */
const maxUploads = 2

/** A reference must outlast the model request that will use it. */
const leastRemainingMs = 5 * 60_000

/** Lets runtimes upload each image to a provider once, and remembers the provider's name for it. */
export class ImageReferenceCache {
  private readonly files: ReferenceFiles
  private readonly entries = new Map<string, ProviderImageReference>()
  private readonly leases = new Map<string, Lease>()
  private readonly lanes = new KeyedQueue()

  constructor(private readonly dependencies: ReferenceFilesDependencies) {
    this.files = new ReferenceFiles(dependencies)
  }

  async handle(context: ImageReferenceContext, params: unknown): Promise<ImageReferenceAnswer> {
    const { owner, provider, credential, model, check } = context
    await check()
    const request = parseImageReferenceRequest(params)
    const { preparationVersion, sha256 } = request.image
    // A change in any of these six values leads to a separate upload. Another credential, for
    // example, never gets a hit from this one's.
    const scope = await this.files.scopeOf([owner, provider, credential, model, preparationVersion, sha256])
    const call = { ...request, ...context, scope }
    // One scope's requests take turns, so an acquire can't slip in while a commit is still writing
    // its file.
    return this.lanes.run(scope, async () => {
      // The request may have gone stale while it waited for its turn. The same holds after the
      // file lookup below.
      await check()
      const stored = !this.entries.has(scope) && (await this.files.find(call, request.image))
      if (stored) this.remember(scope, stored)
      await check()
      // No timer ends a lease, so each request clears the expired ones of all scopes. An abandoned
      // upload elsewhere would otherwise hold its place.
      this.dropLeases(lease => lease.expiresAtMs <= this.dependencies.clock.now())
      // The request schema admits just the four operations that are methods here, so no other
      // member can be called by name.
      return this[request.operation](call)
    })
  }

  /**
   * Runs outside the lanes and ends leases only. References that were already committed stay.
   */
  releaseRuntime(runtime: string): void {
    this.dropLeases(lease => lease.runtime === runtime)
  }

  private acquire({ scope, runtime }: Call): ImageReferenceAnswer {
    const now = this.dependencies.clock.now()
    const reference = this.entries.get(scope)
    // Expiry is in seconds and the clock in milliseconds. An expiry of 4600 is a hit at 4,299,999
    // ms, but no longer at 4,300,000.
    if (reference && reference.expiresAt * 1000 > now + leastRemainingMs) return { status: 'hit', reference }
    // Nothing is awaited between this check and storing the lease, so two scopes can't both take
    // the last place.
    if (this.leases.has(scope) || this.leases.size >= maxUploads) return { status: 'wait', retryAfterMs: 250 }
    const lease = { id: newId(), runtime, expiresAtMs: now + imageReferenceLimits.leaseMs }
    this.leases.set(scope, lease)
    // Rounded down, so the holder is never told a later end than the real one.
    return { status: 'lease', lease: lease.id, expiresAt: Math.floor(lease.expiresAtMs / 1000) }
  }

  private async invalidate(call: Call): Promise<ImageReferenceAnswer> {
    // A late report about an earlier upload must not remove the reference that has replaced it.
    if (!call.fileId || this.entries.get(call.scope)?.fileId !== call.fileId) return { status: 'unchanged' }
    this.entries.delete(call.scope)
    await this.files.remove(call)
    return { status: 'invalidated' }
  }

  private release(call: Call): ImageReferenceAnswer {
    this.requireLease(call)
    this.leases.delete(call.scope)
    return { status: 'released' }
  }

  private async commit(call: Call): Promise<ImageReferenceAnswer> {
    this.requireLease(call)
    // A refused reference throws before the lease is given up, so its holder can commit again
    // until the lease ends.
    const reference = validateImageReference(call.reference, call.image, this.dependencies.clock.now())
    await call.check()
    this.remember(call.scope, reference)
    this.leases.delete(call.scope)
    // A failed write is no failed commit: the reference still serves from memory, and `persisted`
    // tells the caller. A throw from `check` during the write is swallowed too, hence the check
    // that follows.
    const persisted = await this.files.write(call, reference, call.check).then(
      () => true,
      () => false,
    )
    await call.check()
    return { status: 'committed', persisted }
  }

  private requireLease({ scope, lease, runtime }: Call): void {
    const held = this.leases.get(scope)
    if (!held || held.id !== lease || held.runtime !== runtime) throw new Error('IMAGE_REF_STALE_LEASE')
  }

  private remember(scope: string, reference: ProviderImageReference): void {
    // A reference that drops out of memory isn't lost, since `handle` looks in the files for any
    // scope it doesn't hold.
    keepNewest(this.entries, scope, reference, maxEntries)
  }

  private dropLeases(isOver: (lease: Lease) => boolean): void {
    for (const [scope, lease] of this.leases) {
      if (isOver(lease)) this.leases.delete(scope)
    }
  }
}

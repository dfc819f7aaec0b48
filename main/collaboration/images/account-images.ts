/*
 * Serves message pictures from a local cache, but checks first with the service that the account
 * may still see them. A read asks for a lease unless a valid one is held, then takes the kept copy
 * or downloads the picture and keeps it. Warming walks the cache from the most recently used
 * picture down and never downloads. Leases are held in memory only, so a new instance asks for
 * them again. Each read and each warming runs under a guard taken at its start, and an
 * invalidation makes the waits of older guards fail.
 */
import { join } from 'node:path'
import type { BusinessReply, BusinessRequest } from '../../../common/account/index.ts'
import {
  type CollaborationImage,
  isLeaseOver,
  meansNoLeases,
  mediaLeasePath,
} from '../../../common/collaboration/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { KeyedSingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { AccountScope } from '../account-scoped.ts'
import { imageOfReply } from './cached-image.ts'
import { ImageCache } from './image-cache.ts'
import { isProtectedMediaPath, leaseOfReply, type MediaLease } from './media-lease.ts'

const budgets = { memory: { bytes: 32 * MiB, entries: 64 }, disk: { bytes: 128 * MiB, entries: 256 } }
/**
 * Half of the memory budget in bytes, so that one warming fits in memory as a whole.
 */
const warmBudget = { bytes: 16 * MiB, entries: 12 }

export interface AccountImagesDependencies {
  folder: string
  requests: { businessRequest(request: BusinessRequest): Promise<BusinessReply> }
  sealer: Sealer
  clock: Clock
}

/** The message pictures of one account revision. A kept copy is served only under a lease. */
export class AccountImages {
  private readonly opened: Promise<ImageCache>
  private readonly leases = new Map<string, MediaLease>()
  /**
   * Replaced as a whole by an invalidation, so that a later read doesn't join one that began
   * before it.
   */
  private reads = new KeyedSingleFlight<CollaborationImage>()
  private invalidations = 0

  constructor(
    private readonly dependencies: AccountImagesDependencies,
    private readonly scope: AccountScope,
  ) {
    const { sealer, clock } = dependencies
    const { owner } = scope
    const folder = join(dependencies.folder, sha256Hex(owner))
    // The folder depends on the owner alone, so two scopes of one owner share it. The cache is
    // therefore opened only after the predecessor has closed.
    this.opened = scope.predecessorClosed.then(() => ImageCache.open({ folder, owner, sealer, clock, ...budgets }))
  }

  read(path: string): Promise<CollaborationImage> {
    return this.reads.run(path, async () => {
      const after = this.guard()
      const images = await after(this.opened)
      // False means that no lease applies to this path, and the picture is downloaded even if a
      // copy is kept. A refusal throws instead, so it never gets as far as the download.
      const kept = (await after(this.authorize(path, images))) ? await after(images.find(path)) : undefined
      if (kept) {
        images.touch(path)
        return kept
      }
      const image = imageOfReply(path, await after(this.request({ method: 'GET', path })))
      images.keep(image)
      return image
    })
  }

  async warm(): Promise<CollaborationImage[]> {
    const after = this.guard()
    const images = await after(this.opened)
    const warm: CollaborationImage[] = []
    let roomBytes = warmBudget.bytes
    for (const { path, bytes } of images.newestFirst()) {
      if (warm.length === warmBudget.entries) break
      // Skips rather than stops, since an older picture may be smaller: with 3 MiB left, one of 5
      // MiB is passed over and one of 2 MiB still taken. The catch covers the lease check alone,
      // so an invalidation still ends the whole warming.
      if (bytes > roomBytes || !(await after(this.authorize(path, images).catch(() => false)))) continue
      const image = await after(images.find(path))
      if (!image) continue
      warm.push(image)
      roomBytes -= bytes
    }
    return warm
  }

  async invalidate(): Promise<void> {
    // These three steps come before the first wait, so work in flight is cut off at once, even
    // while the cache is still opening.
    this.invalidations++
    this.leases.clear()
    this.reads = new KeyedSingleFlight()
    const images = await this.scope.fence.after(this.opened)
    await images.clear()
  }

  async close(): Promise<void> {
    await (await this.opened).close()
  }

  private async authorize(path: string, images: ImageCache): Promise<boolean> {
    const { clock } = this.dependencies
    const held = this.leases.get(path)
    if (held && !isLeaseOver(held.expires, clock.now())) return true
    if (!isProtectedMediaPath(path)) return false

    // Taken before the request, so that a slow answer doesn't make the lease seem younger than it
    // is.
    const askedAt = clock.now()
    const reply = await this.guard()(this.request({ method: 'POST', path: mediaLeasePath, body: { paths: [path] } }))
    if (meansNoLeases(reply.status)) return false
    const lease = leaseOfReply(path, reply, askedAt)
    // Another content version makes the kept copy outdated; once it is forgotten, the read that
    // follows finds nothing and downloads. A lease that has run out stays in the map for this
    // comparison.
    if (!lease || (held && held.version !== lease.version)) images.forget(path)
    if (!lease) {
      this.leases.delete(path)
      throw new DesktopError('IMAGE_UNAVAILABLE', '图片已失效或暂时无法核对权限。')
    }
    if (lease.expires <= clock.now()) throw new DesktopError('IMAGE_UNAVAILABLE', '图片访问权限已过期，请重试。')
    this.leases.set(path, lease)
    return true
  }

  private request(request: Omit<BusinessRequest, 'revision'>): Promise<BusinessReply> {
    return this.dependencies.requests.businessRequest({ ...request, revision: this.scope.revision })
  }

  /** Waits, and fails when the account has changed or the pictures were invalidated since the guard was taken. */
  private guard(): <T>(work: Promise<T>) => Promise<T> {
    const rights = new Fence(() => [this.invalidations], 'IMAGE_UNAVAILABLE', '图片访问权限已变更。')
    return work => this.scope.fence.after(rights.after(work))
  }
}

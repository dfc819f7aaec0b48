/*
 * Answers avatar reads for one account revision. A read has the watch confirm which version the
 * path has, looks that version up, and takes the picture from the image cache, which downloads it
 * if need be; while the feed is paused, it downloads directly. The watch writes the versions that
 * the reads consult, so both share one AvatarVersions. Reads and watch wait for the same opening
 * of the stores, and one abort signal ends the watch and the waiting downloads.
 */
import { setMaxListeners } from 'node:events'
import { join } from 'node:path'
import type { BusinessReply, BusinessRequest } from '../../../common/account/index.ts'
import { type AvatarReply, ownAvatarPath } from '../../../common/collaboration/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { AccountScope, CacheAccount } from '../account-scoped.ts'
import { ImageCache } from '../images/image-cache.ts'
import type { AvatarChange } from './avatar-changes.ts'
import type { AvatarDownloadLimiter } from './avatar-download-limiter.ts'
import { pictureAddresses } from './avatar-path.ts'
import { AvatarVersions, isSameVersion } from './avatar-versions.ts'
import { type AvatarFeed, AvatarWatch } from './avatar-watch.ts'

const downloadTimeoutMs = 12_000
const budgets = { memory: { bytes: 8 * MiB, entries: 128 }, disk: { bytes: 32 * MiB, entries: 1000 } }

export interface AvatarSyncDependencies {
  folder: string
  /** Tells the same account on two services apart. */
  namespace: string
  account: CacheAccount
  requests: { businessRequest(request: BusinessRequest): Promise<BusinessReply> }
  feed: AvatarFeed
  sealer: Sealer
  clock: Clock
}

interface AccountAvatarsDependencies extends AvatarSyncDependencies {
  downloads: AvatarDownloadLimiter
  onChange(paths: string[]): void
}

/** The avatars as one account revision sees them. */
export class AccountAvatars {
  readonly watch: AvatarWatch
  private readonly closing = new AbortController()
  private readonly versions: AvatarVersions
  private readonly opened: Promise<ImageCache>

  constructor(
    private readonly dependencies: AccountAvatarsDependencies,
    private readonly scope: AccountScope,
  ) {
    const { sealer, clock } = dependencies
    const { signal } = this.closing
    // The hash of this pair names the folders. The versions file also holds the text itself, so
    // that a file written for another owner isn't taken over at load.
    const owner = `${dependencies.namespace}\n${scope.owner}`
    const folder = join(dependencies.folder, sha256Hex(owner))
    // Every waiting download listens to it.
    setMaxListeners(0, signal)
    this.versions = new AvatarVersions({ file: join(folder, 'versions.encrypted'), owner, sealer, clock })
    this.opened = this.open(join(folder, 'images', sha256Hex(owner)), owner)
    this.watch = new AvatarWatch({
      ...dependencies,
      versions: this.versions,
      ready: this.opened,
      fence: scope.fence,
      signal,
    })
  }

  async read(path: string): Promise<AvatarReply> {
    // Before the versions are loaded, confirm would find nothing fresh. Afterwards, a version
    // checked 10 s ago with a 30 s lease needs no question.
    const images = await this.scope.fence.after(this.opened)
    await this.scope.fence.after(this.watch.confirm(path))
    // Looked at after the confirming, since that question may itself have found the feed missing.
    if (this.watch.isWithoutFeed) return this.download(path)

    const version = this.versions.find(path)
    if (!version) throw new DesktopError('AVATAR_UNAVAILABLE', '头像暂不可用。')
    if (!version.available) return noPicture(version)
    try {
      // The await keeps a rejection inside this try; without it the version would not be doubted.
      return await this.readVersion(images, version)
    } catch (error) {
      this.doubt(path)
      throw error
    }
  }

  invalidateSelf(): void {
    this.doubt(ownAvatarPath)
  }

  async close(): Promise<void> {
    this.closing.abort()
    // Opening may still be under way, and its cache has to be closed too. The watch ends before
    // the flush, so that no accepted answer queues a write behind it.
    const [images] = await Promise.all([this.opened, this.watch.close()])
    await Promise.all([images.close(), this.versions.flush()])
  }

  private async open(imageFolder: string, owner: string): Promise<ImageCache> {
    const { sealer, clock } = this.dependencies
    await this.scope.predecessorClosed
    await this.versions.load()
    return ImageCache.open({ folder: imageFolder, owner, sealer, clock, ...budgets })
  }

  private async readVersion(images: ImageCache, version: AvatarChange): Promise<AvatarReply> {
    const { path, owner, revision } = version
    // For the path /api/auth/avatar with owner principal_x and revision h, the key is the
    // principal's own address with ?v=h&size=96, and the download goes to
    // /api/auth/avatar?v=h&size=96.
    const { cacheKey, downloadPath } = pictureAddresses(path, owner, revision)
    const { contentType, bytes } = await this.scope.fence.after(
      images.read(cacheKey, () => this.download(downloadPath)),
    )
    // The download took time. A version replaced or expired meanwhile must not pass for the
    // current one, and invalidateSelf expires a version without changing its revision, hence both
    // tests.
    if (!isSameVersion(this.versions.find(path), version) || !this.versions.isFresh(path)) {
      throw new DesktopError('AVATAR_VERSION_CHANGED', '头像正在更新。')
    }
    return { status: 200, contentType, bytes }
  }

  private download(path: string): Promise<BusinessReply> {
    const { downloads, requests } = this.dependencies
    const request = { method: 'GET', path, revision: this.scope.revision, timeoutMs: downloadTimeoutMs } as const
    return this.scope.fence.after(downloads.run(() => requests.businessRequest(request), this.closing.signal))
  }

  /** The next read asks the service about this avatar first. */
  private doubt(path: string): void {
    this.versions.expire(path)
    this.watch.wake()
  }
}

/** Worded as the service would, so that the window needn't know who answered. */
function noPicture({ revision }: AvatarChange): AvatarReply {
  const detail = { code: revision === 'denied' ? 'AVATAR_DENIED' : 'AVATAR_NOT_SET' }
  return { status: 404, contentType: 'application/json', bytes: new TextEncoder().encode(JSON.stringify({ detail })) }
}

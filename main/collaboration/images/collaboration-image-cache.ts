/*
 * Stands between the window's requests and the pictures of the current account. It checks the
 * request and its revision, hands the path to the instance that belongs to the current account
 * scope, and adds the picture's size to what comes back. The cached images don't contain that
 * size; it is read from the bytes each time.
 */
import type { CollaborationImage, CollaborationImageReply } from '../../../common/collaboration/index.ts'
import { invalidInput, standardError } from '../../../common/errors/index.ts'
import { isRecord } from '../../../lib/pure/records.ts'
import { allowBusinessRequest } from '../../account/index.ts'
import { AccountScoped, type CacheAccount } from '../account-scoped.ts'
import { AccountImages, type AccountImagesDependencies } from './account-images.ts'
import { readImageGeometry } from './image-geometry.ts'

interface CollaborationImageCacheDependencies extends AccountImagesDependencies {
  account: CacheAccount
}

/** Gives the window the pictures of messages, from a sealed cache for as long as the service allows it. */
export class CollaborationImageCache {
  private readonly images: AccountScoped<AccountImages>

  constructor(private readonly dependencies: CollaborationImageCacheDependencies) {
    this.images = new AccountScoped(dependencies.account, scope => new AccountImages(dependencies, scope))
  }

  async read(request: unknown): Promise<CollaborationImageReply> {
    if (!isRecord(request)) throw invalidInput('无效图片请求。')
    // The path that comes back is used from here on, not the one given, so different spellings of
    // one path share a lease and a cache entry.
    const path = allowBusinessRequest({ method: 'GET', path: String(request.path) })
    if (!path.startsWith('/api/v1/')) throw invalidInput('无效的协作图片路径。')
    const { contentType, bytes } = await this.imagesOf(request.revision).read(path)
    return { status: 200, contentType, bytes, imageGeometry: readImageGeometry(bytes) }
  }

  /** The most recently used pictures that may still be seen. */
  async warm(revision: unknown): Promise<CollaborationImage[]> {
    const images = await this.imagesOf(revision).warm()
    return images.map(image => ({ ...image, imageGeometry: readImageGeometry(image.bytes) }))
  }

  async invalidate(revision: number): Promise<void> {
    await this.imagesOf(revision).invalidate()
  }

  close(): Promise<void> {
    return this.images.close()
  }

  private imagesOf(revision: unknown): AccountImages {
    // Compared strictly and without conversion: a missing revision, or the text "1" for the number
    // 1, fails like an outdated one.
    if (revision !== this.dependencies.account.generation) throw standardError('SESSION_CHANGED')
    return this.images.current()
  }
}

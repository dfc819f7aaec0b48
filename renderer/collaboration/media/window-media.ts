/*
 * Loads the messenger's pictures through the desktop and keeps them in one store for the whole
 * window, with their sizes beside them. A view acquires a path, the store calls back into the
 * loader here, and the loader checks status, type and epoch before it hands over a blob. Warmed
 * pictures enter the same store without a view asking. Views learn of a withdrawn picture through
 * the `vrd:media-invalidated` event.
 */
import { type CollaborationImage, type ImageGeometry, isMessageImageType } from '../../../common/collaboration/index.ts'
import { keepNewest } from '../../../lib/pure/ring.ts'
import {
  apiMediaPath,
  askDesktop,
  isSessionFailure,
  normalizeServicePath,
  raiseWindowEvent,
  signedInRevision,
} from '../../base/index.ts'
import { CollaborationImageStore, type ImageHandle } from './image-store.ts'

const mostGeometries = 512

export const imageStore = new CollaborationImageStore(loadCollaborationImage)

/**
 * Sizes outlive their pictures: a drop of the media leaves them, and only `resetMedia` empties
 * them.
 */
const geometries = new Map<string, ImageGeometry>()

/** Rises whenever the media are dropped. A load that sees it change fails, rather than fill the new state. */
let mediaEpoch = 0

/** The pictures of newer messages load first, those without a time before all, and background loads last. */
export function acquireCollaborationImage(path: string, createdAt?: string, background = false): ImageHandle {
  return imageStore.acquire(imagePath(path), imagePriority(createdAt, background))
}

/**
 * The higher number loads first. A time gives its milliseconds, so '2026-03-02' is 1772409600000,
 * which lies between the -1 of the background and the largest safe integer of a picture without a
 * time.
 */
export function imagePriority(createdAt: string | undefined, background = false): number {
  if (background) return -1
  return createdAt === undefined ? Number.MAX_SAFE_INTEGER : Date.parse(createdAt)
}

export function invalidateCollaborationImage(path: string): void {
  imageStore.invalidate(apiMediaPath(path))
}

/** Whether the detail of a `vrd:media-invalidated` event concerns this path. */
export function mediaInvalidationMatches(detail: { path: string } | undefined, path: string): boolean {
  return !detail?.path || apiMediaPath(detail.path) === apiMediaPath(path)
}

export function rememberImageGeometry(path: string, geometry: ImageGeometry | undefined): void {
  // A side that is zero, negative, infinite or NaN is no size, and whatever was known before
  // stays.
  if (!geometry || ![geometry.width, geometry.height].every(side => Number.isFinite(side) && side > 0)) return
  keepNewest(geometries, apiMediaPath(path), geometry, mostGeometries)
}

export function imageGeometryOf(path: string): ImageGeometry | undefined {
  return geometries.get(apiMediaPath(path))
}

/**
 * Puts pictures that the desktop already holds into the store. A failed answer is passed over in
 * silence, since each view can still load its picture by itself.
 */
export async function warmImages(revision: number): Promise<void> {
  const epoch = mediaEpoch
  const answer = await askDesktop(() => window.desktop.warmCollaborationImages(revision))
  // The media may have been dropped during the wait, and these pictures belong to the time before.
  if (!answer.ok || epoch !== mediaEpoch) return
  for (const image of answer.value) {
    const path = normalizeServicePath(image.path)
    rememberImageGeometry(path, image.imageGeometry)
    if (path.startsWith('/api/') && isMessageImageType(image.contentType)) imageStore.seed(path, blobOf(image))
  }
}

export function sweepExpiredImages(): void {
  for (const path of imageStore.expire()) raiseWindowEvent('vrd:media-invalidated', { path })
}

/** After a recall or a loss of access. Every view that still shows a picture asks for it again. */
export function dropCollaborationMedia(): void {
  clearMedia()
  raiseWindowEvent('vrd:media-invalidated')
}

/**
 * Unlike `dropCollaborationMedia`, forgets the sizes too and raises no event.
 */
export function resetMedia(): void {
  clearMedia()
  geometries.clear()
}

function clearMedia(): void {
  // Clearing empties only what is there now; the new count is what stops a load still on its way.
  mediaEpoch++
  imageStore.clear()
}

async function loadCollaborationImage(path: string): Promise<Blob> {
  // Taken before the wait for the revision, so that a drop during that wait counts as well.
  const epoch = mediaEpoch
  const answer = await window.desktop.collaborationImage({ path, revision: await signedInRevision() })
  if (!answer.ok) {
    if (isSessionFailure(answer.code)) raiseWindowEvent('vrd:account-changed')
    throw new Error(answer.message)
  }
  if (answer.value.status !== 200 || epoch !== mediaEpoch) throw new Error('Image unavailable')
  rememberImageGeometry(path, answer.value.imageGeometry)
  if (!isMessageImageType(answer.value.contentType)) throw new Error('Unexpected image type')
  return blobOf(answer.value)
}

/**
 * Throws while the picture is being acquired, before the store has seen the path.
 */
function imagePath(address: string): string {
  const path = apiMediaPath(address)
  if (!path.startsWith('/api/')) throw new Error('Invalid image path')
  return path
}

function blobOf({ bytes, contentType }: Omit<CollaborationImage, 'path'>): Blob {
  return new Blob([new Uint8Array(bytes)], { type: contentType })
}

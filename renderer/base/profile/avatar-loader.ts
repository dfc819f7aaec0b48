/*
 * Reads an avatar over the desktop bridge and hands out its blob only after it has been decoded
 * once. The account's own route is tried first; a 404 that does not itself mean "no picture" leads
 * to the bootstrap answer, whose path goes through the same loader.
 */
import * as v from 'valibot'
import { MiB } from '../../../lib/pure/sizes.ts'
import { signedInRevision } from '../requests/account-revision.ts'
import { DesktopRequestClient, DesktopRequestError, normalizeServicePath, valueOrThrow } from '../requests/index.ts'
import { decodeReply, isSuccess, refusalDetail, replyBlob } from '../requests/service-reply.ts'

const largestAvatarBytes = 20 * MiB
const bootstrapTimeoutMs = 20_000

const bootstrapSchema = v.object({
  principal: v.nullish(v.object({ id: v.string(), avatar_path: v.nullish(v.string()) })),
})

/** Returns `null` when there is no picture, or none that this user may see. */
export async function loadCollaborationAvatar(path: string, signal: AbortSignal): Promise<Blob | null> {
  signal.throwIfAborted()
  const revision = await signedInRevision()
  const reply = valueOrThrow(await window.desktop.avatarRead({ path, revision }))
  // The desktop read isn't given the signal, so an abort during it takes effect only here, by
  // dropping the reply.
  signal.throwIfAborted()
  if (isSuccess(reply)) return checkedPicture(replyBlob(reply))

  const { status, retryAfterMs } = reply
  const data = reply.contentType.includes('json') ? decodeReply(reply) : undefined
  const { code } = refusalDetail(data)
  // Any other 404, such as NOT_FOUND, must reach the throw below with its status, because
  // fetchOwnAvatar decides on its fallback by it.
  if (status === 404 && (code === 'AVATAR_NOT_SET' || code === 'AVATAR_DENIED')) return null
  throw new DesktopRequestError('头像暂不可用。', `HTTP_${status}`, { status, data }, retryAfterMs)
}

async function checkedPicture(picture: Blob): Promise<Blob> {
  if (picture.size === 0 || picture.size > largestAvatarBytes) throw new Error('头像内容为空或过大')
  // Rejects for bytes that are no image. The bitmap is closed at once, since only the proof that
  // it decodes is wanted.
  const bitmap = await createImageBitmap(picture)
  bitmap.close()
  return picture
}

/** A service that has no route for the own avatar may still know the user as a member of the messenger. */
export async function fetchOwnAvatar(signal: AbortSignal): Promise<Blob | null> {
  try {
    return await loadCollaborationAvatar('/auth/avatar', signal)
  } catch (error) {
    if (!(error instanceof DesktopRequestError && error.response?.status === 404)) throw error
    const answer = await DesktopRequestClient.get('/v1/collaboration/bootstrap', {
      signal,
      timeout: bootstrapTimeoutMs,
    })
    const { principal } = v.parse(bootstrapSchema, answer)
    if (!principal?.avatar_path) return null
    const path = normalizeServicePath(principal.avatar_path)
    // The path must be exactly the one built from the principal's own id, and the pattern keeps
    // slashes and dots out of that id. Otherwise the first 404 is thrown again.
    if (!/^[\w-]+$/.test(principal.id) || path !== `/api/v1/collaboration/principals/${principal.id}/avatar`) {
      throw error
    }
    return loadCollaborationAvatar(path, signal)
  }
}

/*
 * Fetches an image from a cloud session in slices and joins them into one data URL. Each answer
 * gives the offset of the next slice, until a null ends the loop.
 */
import type { InspectedImage } from '../../../common/conversation/index.ts'
import type { ImageSlice } from '../../../common/remote/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { type CloudSessionTarget, pollCloudQuery } from '../client/index.ts'

interface HistoryImageRequest {
  revision: number
  target: CloudSessionTarget
  itemId: string
  /** A sub-agent's. */
  threadId?: string
}

/**
 * Base64 needs four characters for three bytes, so 24 MiB of image make 32 MiB of text.
 */
const limits = { slices: 128, bytes: 24 * MiB, characters: 32 * MiB }

/** The picture that an item showed at its time, from the computer's own copy of it. */
export async function readHistoryImage(request: HistoryImageRequest, signal: AbortSignal): Promise<InspectedImage> {
  const { revision, target, itemId: item_id, threadId: thread_id } = request
  let text = ''
  let offset = 0
  let version: string | undefined
  for (let count = 0; count < limits.slices; count++) {
    const query = { kind: 'image', item_id, thread_id, offset, version } as const
    const slice = await pollCloudQuery<ImageSlice>(revision, target, query, signal)
    const { name, mime, size, imageVersion, next_offset } = slice
    // The first slice fixes the version, and later requests ask for it. A slice of another version
    // fails the read, as the joined parts wouldn't form one image.
    version ??= slice.version
    if (slice.version !== version || size > limits.bytes || !/^image\/[a-z0-9.+-]+$/i.test(mime)) {
      throw new Error('历史图像不可用。')
    }
    text += slice.bytes
    if (text.length > limits.characters) break
    if (next_offset === null) {
      return { name, path: '', kind: 'image', text: '', size, imageVersion, dataURL: `data:${mime};base64,${text}` }
    }
    // An offset that doesn't grow would fetch the same part again. The negated form also refuses
    // an undefined one.
    if (!(next_offset > offset)) throw new Error('图像分页异常。')
    offset = next_offset
  }
  throw new Error('图像超出预览大小。')
}

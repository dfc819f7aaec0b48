/*
 * Checks a picture, makes its thumbnail and uploads it for a feedback report. The thumbnail comes
 * first, when the file is added, and doubles as the check that the file can be decoded. The upload
 * runs later and turns failures into sentences that the store can show beside the picture.
 */
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { DesktopRequestClient, DesktopRequestError, refusalCode } from '../../../base/index.ts'
import type { FeedbackImage } from './feedback-draft.ts'

export const feedbackImageTypes = ['image/jpeg', 'image/png', 'image/webp']

const maxImageBytes = 10 * MiB
const maxPixels = 40_000_000
const thumbnailPx = 160

const uploadFailed = '图片上传未完成，请重试。'
const refusals = new Map<unknown, string>([
  ['ATTACHMENT_STAGING_LIMIT', '待提交的图片较多，请先提交已有反馈。'],
  ['ATTACHMENT_UNAVAILABLE', '图片已过期，请移除后重新添加。'],
  ['ANSWER_FEEDBACK_DISABLED', '当前服务尚未开放回答反馈。'],
])

/** Returns a PNG's data URL, or throws why the file can't be attached. */
export async function makeFeedbackThumbnail(file: File): Promise<string> {
  // One sentence covers a wrong type, an empty or too large file and a file that can't be decoded.
  const refused = new Error('请选择不超过 10 MiB 的 JPG、PNG 或 WebP 图片。')
  if (!feedbackImageTypes.includes(file.type) || file.size === 0 || file.size > maxImageBytes) throw refused
  const image = await createImageBitmap(file).catch(() => Promise.reject(refused))
  try {
    // The bound itself is allowed: 8000 × 5000 is exactly 40,000,000 and passes, while 8001 × 5000
    // is refused.
    if (image.width * image.height > maxPixels) throw new Error('图片尺寸过大，请缩小后再上传。')
    // The longer side shrinks to 160 and smaller pictures keep their size. For 4000 × 3000 the
    // scale is 0.04, which gives 160 × 120.
    const scale = Math.min(1, thumbnailPx / Math.max(image.width, image.height))
    const canvas = document.createElement('canvas')
    // A very narrow picture could round to nothing: 8000 × 10 gives a height of 0.2, which is
    // raised to 1.
    canvas.width = Math.max(1, Math.round(image.width * scale))
    canvas.height = Math.max(1, Math.round(image.height * scale))
    canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height)
    return canvas.toDataURL('image/png')
  } finally {
    // Releases the decoded pixels at once, also when the picture was refused for its dimensions.
    image.close()
  }
}

export async function uploadFeedbackAttachment(
  uploadId: string,
  file: File,
  options: { revision: number; signal: AbortSignal },
): Promise<Pick<FeedbackImage, 'attachmentId' | 'expiresAt'>> {
  const form = new FormData()
  form.append('upload_id', uploadId)
  form.append('file', file)
  const { id, expires_at } = fieldsOf(
    await DesktopRequestClient.post('/v1/answer-feedback/attachments', form, options).catch(rewordFailure),
  )
  // A reply without a usable id or expiry counts as a failed upload, since the draft needs both.
  if (typeof id !== 'string' || !id || typeof expires_at !== 'string') throw new Error(uploadFailed)
  return { attachmentId: id, expiresAt: expires_at }
}

function rewordFailure(failure: unknown): never {
  if (!(failure instanceof DesktopRequestError)) throw new Error(uploadFailed)
  // Without a response it is the main process that refused, and it has its own words.
  if (!failure.response) throw failure
  // A refusal code that isn't in the map gets the general sentence, so the user never sees a bare
  // code.
  throw new Error(refusals.get(refusalCode(failure)) ?? uploadFailed)
}

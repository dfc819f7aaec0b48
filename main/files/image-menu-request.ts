/*
 * Checks an untyped menu request and turns it into the image's bytes, a file name to save under
 * and a rounded point. The bytes must bear out the type that the data URL claims.
 */
import { posix } from 'node:path'
import * as v from 'valibot'
import { invalidInput } from '../../common/errors/index.ts'
import { sniffImageType } from '../../lib/pure/sniff-image-type.ts'
import { previewLimitBytes } from './read-file-bounded.ts'

const coordinate = v.pipe(v.number(), v.finite(), v.minValue(0), v.transform(Math.round))
const requestSchema = v.object({
  dataURL: v.pipe(v.string(), v.maxLength(Math.ceil(previewLimitBytes / 3) * 4 + 64)),
  name: v.pipe(v.string(), v.maxLength(255)),
  x: coordinate,
  y: coordinate,
})

const dataUrlPattern = /^data:image\/(png|jpeg|gif|webp);base64,([A-Za-z0-9+/]*={0,2})$/

export function parseImageMenuRequest(request: unknown) {
  const parsed = v.safeParse(requestSchema, request)
  if (!parsed.success) throw invalidInput('图像菜单参数无效。')
  const { dataURL, name, x, y } = parsed.output
  // A data URL that doesn't match leaves both parts empty, and the check below then refuses it.
  const [, format = '', base64 = ''] = dataUrlPattern.exec(dataURL) ?? []
  const bytes = Buffer.from(base64, 'base64')
  if (bytes.length > previewLimitBytes || sniffImageType(bytes) !== `image/${format}`) {
    throw invalidInput('图像内容不可用。')
  }
  const extension = format === 'jpeg' ? 'jpg' : format
  // Backslashes become slashes first, so that folders are cut off: `a\b:c.jpeg` turns into
  // `a/b_c.jpeg` and leaves `b_c`.
  const stem = posix.parse(name.replaceAll('\\', '/').replace(/[\x00-\x1f<>:"|?*]/g, '_')).name
  return { bytes, fileName: `${stem || 'image'}.${extension}`, extension, point: { x, y } }
}

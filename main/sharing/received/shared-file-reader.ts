/*
 * Reads one file out of a received share, either to show it or to write it to a place the user
 * picks. Both ways first fetch the share's content again and look the file up there, and both hold
 * the fetched bytes against the size and hash listed in it before they go further. Nothing passes
 * from one request to the next, so the permission is asked for each time.
 */
import { attachmentFileName } from '../../../common/attachment-file-name.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import type { PreviewFile } from '../../../common/files/index.ts'
import {
  hasHashedFiles,
  isNestedPath,
  isServiceId,
  parseReceivedShareContent,
  type ReceivedFile,
} from '../../../common/sharing/index.ts'
import { replaceChosenFile } from '../../../lib/files/replace-chosen-file.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { lastSegment } from '../../../lib/pure/text/last-segment.ts'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { parseJsonBytes } from '../../account/index.ts'
import { buildPreviewFile, previewLimitBytes } from '../../files/index.ts'
import type { ShareCall } from '../share-call.ts'

/** Returns nothing when the user cancels. */
export type AskWhereToSave = (name: string) => Promise<string | null | undefined>

/**
 * A listed file together with the service path of its bytes, which is built from checked ids and
 * never from what the share says.
 */
interface PermittedFile extends ReceivedFile {
  path: string
}

/**
 * Counted in UTF-16 units of the finished text, not in bytes.
 */
const maxPreviewCharacters = 2 * MiB

/** Shows or saves a file of a received share. It keeps nothing, so a revoked share stops serving at once. */
export class SharedFileReader {
  constructor(private readonly askWhereToSave: AskWhereToSave) {}

  async preview(request: Record<string, unknown>, call: ShareCall): Promise<{ file: PreviewFile }> {
    const shared = await requirePermitted(request, call)
    // This is the size that the share declares, so a large file is refused before it is fetched.
    // `fetchProven` holds the bytes to the same number, so a size declared too small doesn't get
    // past it.
    if (shared.size_bytes > previewLimitBytes) {
      throw new DesktopError('PREVIEW_LIMIT', '超过 20 MiB 的分享文件请下载后查看。')
    }
    const bytes = await fetchProven(shared, call)
    const file = buildPreviewFile(shared.file_name, bytes, `${request.deliveryId}/${shared.artifact_id}`)
    if (file.text.length > maxPreviewCharacters) throw new DesktopError('PREVIEW_LIMIT', '文本过大，请下载后查看。')
    return { file }
  }

  async download(request: Record<string, unknown>, call: ShareCall): Promise<{ saved: boolean }> {
    const shared = await requirePermitted(request, call)
    // The name is the sender's. As a path it would open the dialog on a folder and a file of their choice.
    const path = await call.guard(() => this.askWhereToSave(attachmentFileName(null, lastSegment(shared.file_name))))
    if (!path) return { saved: false }
    // Fetched only after the dialog, so a cancelled one costs no transfer, and a refusal by the
    // service meanwhile still stops the saving.
    const bytes = await fetchProven(shared, call)
    await replaceChosenFile(path, { prefix: '.vrd-share-', write: file => file.writeFile(bytes), check: call.check })
    return { saved: true }
  }
}

/**
 * For delivery `d`, artifact `a` and nested record `n` it reads `shares/d/nested/n/content` and
 * returns the path `shares/d/nested/n/files/a`.
 */
async function requirePermitted(request: Record<string, unknown>, call: ShareCall): Promise<PermittedFile> {
  const { deliveryId, artifactId, nestedPath } = request
  // The ids become segments of a path below, so they are checked before the first request.
  if (!isServiceId('delivery', deliveryId) || !isServiceId('artifact', artifactId))
    throw invalidInput('分享文件引用无效。')
  if (nestedPath && !isNestedPath(nestedPath)) throw invalidInput('内嵌记录引用无效。')
  const base = nestedPath ? `shares/${deliveryId}/nested/${nestedPath}` : `shares/${deliveryId}`
  const { status, contentType, bytes } = await call.fetch(`${base}/content`)
  if (status !== 200 || !contentType.includes('application/json')) {
    throw new DesktopError('SHARE_UNAVAILABLE', '分享已失效或无权查看。')
  }
  const { source_kind, files, allow_download } = parseReceivedShareContent(parseJsonBytes(bytes), deliveryId)
  const file = files.find(({ artifact_id }) => artifact_id === artifactId)
  // A preview needs `allow_download` as much as a download does.
  if (!hasHashedFiles(source_kind) || !file || !allow_download) {
    throw new DesktopError('SHARE_DOWNLOAD_DENIED', '此分享未开放文件读取。')
  }
  return { ...file, file_name: withoutDirectionMarks(file.file_name), path: `${base}/files/${artifactId}` }
}

async function fetchProven({ path, size_bytes, content_sha256 }: PermittedFile, call: ShareCall): Promise<Uint8Array> {
  const { status, bytes } = await call.fetch(path)
  if (status !== 200) throw new DesktopError('SHARE_UNAVAILABLE', '文件不可读取，分享可能已撤销。')
  // The length goes first because it's cheap: bytes of another length are refused without being
  // hashed.
  if (bytes.length !== size_bytes || sha256Hex(bytes) !== content_sha256) {
    throw new DesktopError('SHARE_FILE_CHANGED', '分享文件校验失败，未打开或保存。')
  }
  return bytes
}

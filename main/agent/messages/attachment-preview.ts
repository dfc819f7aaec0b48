/*
 * Builds a read-only preview of an attachment's copy. The copy must be usable first; then a
 * sequence preview gets the first chance, and whatever it doesn't take is read in full and shown
 * directly or after Office conversion. Failures to reach the copy end in one error, while a
 * missing converter has its own.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import type { MessageAttachment, VersionedPreviewFile } from '../../../common/files/index.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import {
  buildPreviewFile,
  type ConvertOffice,
  type GrantSequencePreview,
  officeFormatOf,
  readFileBounded,
} from '../../files/index.ts'
import { attachmentCopyPath, usableSize } from './attachment-copies.ts'

export interface AttachmentPreviewOptions {
  convertOffice?: ConvertOffice
  previewSequence?: GrantSequencePreview
}

export async function previewAttachmentCopy(
  root: string,
  reference: MessageAttachment,
  { convertOffice, previewSequence }: AttachmentPreviewOptions = {},
): Promise<VersionedPreviewFile> {
  const { name } = reference
  const path = attachmentCopyPath(root, reference)
  const displayPath = `attachment:${reference.id}`
  if ((await usableSize(path)) === undefined) throwUnavailable()
  // Without a sequence previewer the whole chain gives undefined, and the general route follows.
  const granted = await previewSequence?.(name, path, displayPath).catch(throwUnavailable)
  if (granted?.sequence) return { ...granted, version: granted.sequence.version, editable: false }

  const bytes = await readFileBounded(path).catch(throwUnavailable)
  // Taken from the copy's own bytes and spread last, so a converted PDF still carries the
  // original's size and version.
  const copy = { size: bytes.length, version: sha256Hex(bytes), editable: false }
  const format = officeFormatOf(name)
  if (!format) return { ...buildPreviewFile(name, bytes, displayPath), ...copy }
  if (!convertOffice) throw new DesktopError('OFFICE_UNAVAILABLE', '本地 Office 预览组件尚未就绪。')
  return { ...buildPreviewFile(name, await convertOffice(name, bytes), displayPath), ...copy, format }
}

function throwUnavailable(): never {
  throw new DesktopError('ATTACHMENT_UNAVAILABLE', '附件副本不可用，可能已删除或移动。请重新添加文件。')
}

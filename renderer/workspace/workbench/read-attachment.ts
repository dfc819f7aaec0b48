import { DesktopError } from '../../../common/errors/index.ts'

/** A screenshot from the clipboard may have no name. */
export const attachmentNameOf = (file: File): string => file.name || '截图.png'

/** Rejects with the words to show, as for a file that has gone since it was chosen. */
export async function readAttachment(file: File): Promise<{ name: string; bytes: Uint8Array }> {
  const content = await file.arrayBuffer().catch(() => {
    throw new DesktopError('INVALID_ATTACHMENT', '附件读取失败，请重新添加。')
  })
  return { name: attachmentNameOf(file), bytes: new Uint8Array(content) }
}

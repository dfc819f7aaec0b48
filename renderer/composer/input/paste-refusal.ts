import type { ClipboardEvent } from 'react'
import { overlongText } from '../../ui/index.ts'

/** Why the clipboard's text can't be pasted, if it doesn't fit, and what helps. */
export function pasteRefusal({
  currentTarget,
  clipboardData,
}: ClipboardEvent<HTMLTextAreaElement>): string | undefined {
  const refusal = overlongText(currentTarget, clipboardData.getData('text/plain'))
  return refusal && `${refusal}可以改为添加文件。`
}

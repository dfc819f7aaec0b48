import type { ClipboardEvent } from 'react'

/**
 * Why the clipboard's text can't be pasted, if it doesn't fit. The browser would cut it at the field's `maxlength`
 * without a word, and the task would run on what is left.
 */
export function pasteRefusal(event: ClipboardEvent<HTMLTextAreaElement>): string | undefined {
  const { value, selectionStart, selectionEnd, maxLength } = event.currentTarget
  const pasted = event.clipboardData.getData('text/plain').replaceAll('\r\n', '\n')
  const length = value.length - (selectionEnd - selectionStart) + pasted.length
  if (maxLength < 0 || length <= maxLength) return undefined
  return `最多 ${maxLength} 个字符，这次粘贴后会有 ${length} 个，因此没有粘贴。可以改为添加文件。`
}

import type { Attachment } from '../files/attachments.ts'
import type { Sticker } from '../stickers/sticker-pack.ts'

export type Part =
  | { kind: 'text'; text: string }
  | { kind: 'sticker'; sticker: Sticker }
  | { kind: 'image' | 'file'; attachment: Attachment }

export type Content = { text: string } | { file: Attachment } | { parts: Part[] } | { cardTitle: string }

/** A lone file is kept as a message of one part, so that every file is found by its message and an index. */
export function storedForm(content: Content) {
  if ('text' in content) return { form: 'text', text: content.text, parts: [] }
  if ('cardTitle' in content) return { form: 'card', text: content.cardTitle, parts: [] }
  if ('parts' in content) return { form: 'composed', text: lineFor(content.parts), parts: content.parts }
  const part: Part = { kind: 'file', attachment: content.file }
  return { form: 'file', text: content.file.name, parts: [part] }
}

function lineFor(parts: Part[]): string {
  return parts.map(wordsFor).join(' ')
}

export function wordsFor(part: Part): string {
  if (part.kind === 'text') return part.text.trim()
  if (part.kind === 'sticker') return `[VL 表情：${part.sticker.label}]`
  return part.kind === 'image' ? '[图片]' : `[文件] ${part.attachment.name}`
}

/** The files of a message, each with the index of its part. */
export function filesIn(parts: Part[]): { index: number; attachment: Attachment }[] {
  return parts.flatMap((part, index) => ('attachment' in part ? [{ index, attachment: part.attachment }] : []))
}

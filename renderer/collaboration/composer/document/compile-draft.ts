/*
 * Turns a composer document into the units that are sent. The draft is validated and measured
 * first, then cut into parts at its stickers and attachments, and the number and kind of parts
 * decide the form of the unit. Ids are built from the batch id and a position, so the same draft
 * and batch give the same ids again.
 */
import { stickerPart } from '../../stickers/sticker-pack.ts'
import { type DraftAttachments, maxComposedFileBytes } from '../attachments/draft-attachment.ts'
import type { CompiledUnit, MessagePart } from '../sending/send-unit.ts'
import {
  type ComposerNode,
  isAttachmentType,
  maxTextLength,
  nodeNames,
  textFormOf,
  textLengthOf,
} from './composer-document.ts'
import { draftFaults } from './draft-faults.ts'
import { validateComposerDraft } from './validate-draft.ts'

/**
 * Room for 30 stickers and attachments with a text before, between and after them: 30 + 31 = 61.
 */
const maxParts = 61

/** A text, a lone ordinary file, or one composition of everything; nothing for a blank document. */
export function compileComposerDraft(
  document: ComposerNode,
  attachments: DraftAttachments,
  batchId: string,
): CompiledUnit[] {
  validateComposerDraft(document, attachments)
  if (textLengthOf(document) > maxTextLength) throw new Error(draftFaults.textTooLong)
  const parts = partsIn(document, attachments, batchId)
  if (parts.length > maxParts) throw new Error(draftFaults.tooManyParts)

  const [first, second] = parts
  if (!first) return []
  // A lone picture or sticker doesn't qualify and becomes a composition of one part.
  if (!second && (first.kind === 'text' || first.kind === 'file')) return [first]
  // Has to follow the return above, since the size limit holds only for files in company: 21 MiB
  // pass alone but not beside a text.
  if (parts.some(part => 'file' in part && part.file.size > maxComposedFileBytes)) {
    throw new Error(draftFaults.fileTooLarge)
  }
  const mentioned = new Set(parts.flatMap(part => (part.kind === 'text' ? part.mentionedPrincipalIds : [])))
  const unitId = `collab-batch:${batchId}:composed`
  return [{ unitId, index: 0, kind: 'composition', parts, uploads: {}, mentionedPrincipalIds: [...mentioned] }]
}

function partsIn({ content = [] }: ComposerNode, attachments: DraftAttachments, batchId: string): MessagePart[] {
  const parts: MessagePart[] = []
  // Reads the length at the moment of the push, so a skipped blank takes no number: for picture,
  // space, picture the indexes are 0 and 1.
  const next = () => ({ unitId: `collab-batch:${batchId}:${parts.length}`, index: parts.length })
  let segment: ComposerNode[] = []

  function closeSegment(): void {
    const body = segment.map(textFormOf).join('')
    const mentioned = segment.flatMap(({ type, attrs }) =>
      type === nodeNames.mention ? [String(attrs?.principalId)] : [],
    )
    // Blankness is judged on the trimmed text, but the body keeps its spaces and line breaks.
    // Someone mentioned twice is listed once.
    if (body.trim()) parts.push({ ...next(), kind: 'text', body, mentionedPrincipalIds: [...new Set(mentioned)] })
    segment = []
  }

  const lineBreak: ComposerNode = { type: 'hardBreak' }
  // Puts a break before each paragraph and drops the first. For x, a picture and y on three lines
  // the texts become "x\n" and "\ny".
  const nodes = content.flatMap(paragraph => [lineBreak, ...(paragraph.content ?? [])]).slice(1)
  for (const node of nodes) {
    if (node.type === nodeNames.sticker) {
      closeSegment()
      parts.push({ ...next(), kind: 'sticker', sticker: stickerPart(String(node.attrs?.sticker_id)) })
    } else if (isAttachmentType(node.type)) {
      closeSegment()
      const attachment = attachments.get(String(node.attrs?.clientId))
      if (!attachment) throw new Error(draftFaults.attachmentInvalid)
      const { clientId, file, previewUrl } = attachment
      parts.push({ ...next(), kind: node.type === nodeNames.image ? 'image' : 'file', clientId, file, previewUrl })
    } else segment.push(node)
  }
  closeSegment()
  return parts
}

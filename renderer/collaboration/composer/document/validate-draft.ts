/*
 * Checks a stored or edited document before it is compiled, since its JSON may hold anything. A
 * walk from the top tests the place of each node and then its fields, and stops at the first
 * fault. The walk also crosses off the attachments it meets, and the counts after it rest on what
 * is left.
 */
import { hasOnlyKeys, isTextBetween, matches } from '../../../../lib/pure/records.ts'
import { resolveSticker } from '../../stickers/sticker-pack.ts'
import { type DraftAttachments, maxAttachments } from '../attachments/draft-attachment.ts'
import {
  type ComposerNode,
  composerNodeTypes,
  inlineNodesOf,
  isAttachmentType,
  nodeNames,
} from './composer-document.ts'
import { draftFaults } from './draft-faults.ts'

const maxStickers = 6

/** Throws the first fault. `attachments` must be exactly those that the document refers to. */
export function validateComposerDraft(document: ComposerNode, attachments: DraftAttachments): void {
  if (document.type !== 'doc' || !Array.isArray(document.content)) throw new Error(draftFaults.invalid)
  // Starts with every attachment and loses one per valid node. With three attachments and one left
  // over, two were referred to.
  const unmet = new Set(attachments.keys())

  function visit(node: ComposerNode, parentType?: string): void {
    const fault = faultOfPlace(node, parentType) ?? faultOfFields(node, unmet)
    if (fault) throw new Error(fault)
    for (const child of node.content ?? []) visit(child, node.type)
  }
  for (const paragraph of document.content) visit(paragraph, 'doc')

  const stickers = inlineNodesOf(document).filter(({ type }) => type === nodeNames.sticker).length
  const referenced = attachments.size - unmet.size
  if (stickers > maxStickers || stickers + referenced > maxAttachments) throw new Error(draftFaults.tooManyItems)
  // What is left is an attachment without a node in the document.
  if (unmet.size > 0) throw new Error(draftFaults.attachmentInvalid)
}

function faultOfPlace({ type = '' }: ComposerNode, parentType?: string): string | undefined {
  if (!composerNodeTypes.has(type)) return draftFaults.nodeNotAllowed
  // Only paragraphs may lie in the document, and only inline nodes in a paragraph. A nested `doc`
  // is refused wherever it is.
  const isInPlace = type !== 'doc' && parentType === (type === 'paragraph' ? 'doc' : 'paragraph')
  return isInPlace ? undefined : draftFaults.invalid
}

/** Takes an attachment off `unmet`, so that a second node for the same one is refused. */
function faultOfFields({ type, attrs, text, marks }: ComposerNode, unmet: Set<string>): string | undefined {
  if (type === nodeNames.sticker) {
    // Extra attributes are refused too, and a known id with another pack version doesn't resolve.
    const isKnown = hasOnlyKeys(attrs, ['pack_id', 'pack_version', 'sticker_id']) && resolveSticker(attrs)
    return isKnown ? undefined : draftFaults.stickerInvalid
  }
  if (type === nodeNames.mention) {
    const isValid = matches(attrs?.principalId, /^principal_[a-f0-9]{32}$/) && isTextBetween(attrs.label, 0, 240)
    return isValid ? undefined : draftFaults.invalid
  }
  if (isAttachmentType(type)) {
    // `delete` comes last, so it sees only a well-formed id. It returns false for an id that is
    // unknown or already taken off.
    const isFirst = hasOnlyKeys(attrs, ['clientId']) && matches(attrs.clientId, /./) && unmet.delete(attrs.clientId)
    return isFirst ? undefined : draftFaults.attachmentInvalid
  }
  // The editor's text is plain, so a single mark is enough to refuse it.
  return type === 'text' && (typeof text !== 'string' || marks?.length) ? draftFaults.invalid : undefined
}

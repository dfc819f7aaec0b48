/** A node in the editor's JSON form. Nothing is promised of it: a stored draft is only checked when it is sent. */
export interface ComposerNode {
  type?: string
  text?: string
  attrs?: Record<string, unknown>
  marks?: { type: string }[]
  content?: ComposerNode[]
}

export const nodeNames = {
  mention: 'collaborationMention',
  image: 'collaborationDraftImage',
  file: 'collaborationDraftFile',
  sticker: 'collaborationDraftSticker',
} as const

export const composerNodeTypes = new Set(['doc', 'paragraph', 'text', 'hardBreak', ...Object.values(nodeNames)])

export const maxTextLength = 4000

export const emptyComposerDocument: ComposerNode = { type: 'doc', content: [{ type: 'paragraph' }] }

export function isAttachmentType(type: string | undefined): boolean {
  return type === nodeNames.image || type === nodeNames.file
}

export function inlineNodesOf(document: ComposerNode): ComposerNode[] {
  return (document.content ?? []).flatMap(paragraph => paragraph.content ?? [])
}

/** In the order of the document. */
export function referencedClientIds(document: ComposerNode): string[] {
  return inlineNodesOf(document).flatMap(({ type, attrs }) => (isAttachmentType(type) ? [String(attrs?.clientId)] : []))
}

export function textFormOf({ type, text, attrs }: ComposerNode): string {
  if (type === 'hardBreak') return '\n'
  return type === nodeNames.mention ? `@${attrs?.label}` : (text ?? '')
}

export function plainTextOf(document: ComposerNode): string {
  return (document.content ?? []).map(({ content = [] }) => content.map(textFormOf).join('')).join('\n')
}

/** In code points. The editor and the compiler both count here, so what the one accepts the other does too. */
export function textLengthOf(document: ComposerNode): number {
  return [...plainTextOf(document)].length
}

export function isComposerDocumentEmpty(document: ComposerNode): boolean {
  return inlineNodesOf(document).every(
    node => !isAttachmentType(node.type) && node.type !== nodeNames.sticker && !textFormOf(node).trim(),
  )
}

export function paragraphsOf(text: string): ComposerNode[] {
  return text
    .split(/\r\n|\r|\n/)
    .map(line => ({ type: 'paragraph', ...(line && { content: [{ type: 'text', text: line }] }) }))
}

export function withTextAppended(document: ComposerNode, text: string): ComposerNode {
  const kept = isComposerDocumentEmpty(document) ? [] : (document.content ?? [])
  return { type: 'doc', content: [...kept, ...paragraphsOf(text)] }
}

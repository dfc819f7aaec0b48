/*
 * Defines the tokens that stand in the text beside plain characters: mentions, stickers and
 * attachments. Each is an inline atom, so the cursor can't enter it and it is deleted as a whole.
 * Attachments are drawn by a React view and can be moved with Alt and the arrow keys, the others
 * are drawn from their attributes alone.
 */
import { type Editor, Node } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import { ReactNodeViewRenderer } from '@tiptap/react'
import { resolveSticker, stickerAssetUrls } from '../../stickers/sticker-pack.ts'
import { nodeNames } from '../document/composer-document.ts'
import { type DraftAttachmentOptions, DraftAttachmentView } from './draft-attachment-view.tsx'

// None of these has a rule for parsing: HTML that is dragged in can't make a mention or an attachment.
const inlineAtom = { group: 'inline', inline: true, atom: true }

export const CollaborationMention = Node.create({
  ...inlineAtom,
  name: nodeNames.mention,
  addAttributes: () => ({ principalId: { default: '' }, label: { default: '' } }),
  // Used where the document is turned into plain text, as on copying. Without it a mention would
  // leave no trace there.
  renderText: ({ node }) => `@${node.attrs.label}`,
  renderHTML: ({ node }) => ['span', { 'data-mention': node.attrs.principalId }, `@${node.attrs.label}`],
})

export const CollaborationDraftSticker = Node.create({
  ...inlineAtom,
  name: nodeNames.sticker,
  draggable: true,
  addAttributes: () => ({ pack_id: { default: '' }, pack_version: { default: 1 }, sticker_id: { default: '' } }),
  renderHTML({ node }) {
    // A sticker that can't be resolved keeps its node and attributes, and only its picture gives
    // way to a line of text.
    const sticker = resolveSticker(node.attrs)
    const picture = sticker && [
      'img',
      { src: stickerAssetUrls[sticker.sticker_id], alt: `VL 表情：${sticker.label}`, draggable: 'false' },
    ]
    return ['span', { 'data-vl-sticker': node.attrs.sticker_id }, picture ?? 'VL 表情暂不可用']
  },
})

export function draftAttachmentNode(name: string, options: DraftAttachmentOptions) {
  return Node.create<DraftAttachmentOptions>({
    ...inlineAtom,
    name,
    draggable: true,
    addOptions: () => options,
    addAttributes: () => ({ clientId: { default: '' } }),
    // This is the form for serialized HTML, such as the clipboard's. On the screen the node view
    // takes its place.
    renderHTML: ({ node }) => ['span', { 'data-collaboration-draft-image': node.attrs.clientId }],
    addNodeView: () => ReactNodeViewRenderer(DraftAttachmentView),
    addKeyboardShortcuts: () => ({
      'Alt-ArrowLeft': ({ editor }) => moveDraftNode(editor, name, -1),
      'Alt-ArrowRight': ({ editor }) => moveDraftNode(editor, name, 1),
    }),
  })
}

/** Moves the selected node past its neighbour, of which a run of text is one. */
function moveDraftNode({ state, view }: Editor, name: string, direction: -1 | 1): boolean {
  const { selection, tr } = state
  // Image and file nodes both bind these keys. The check on the name lets each move only its own
  // kind, and false passes the key on to the next binding.
  if (!(selection instanceof NodeSelection) || selection.node.type.name !== name) return false
  // The index counts the children of this paragraph, so a token at its edge has no neighbour and
  // never leaves it.
  const neighbour = selection.$from.parent.maybeChild(selection.$from.index() + direction)
  if (!neighbour) return false
  // Right for both directions, although the deletion comes first. With "hello" at 1 to 6 and the
  // token at 6, left gives 6 - 5 = 1. With the token at 1 and "hello" after it, right gives 1 + 5
  // = 6, where the text ends once the token is gone.
  const target = selection.from + direction * neighbour.nodeSize
  tr.delete(selection.from, selection.to).insert(target, selection.node)
  view.dispatch(tr.setSelection(NodeSelection.create(tr.doc, target)).scrollIntoView())
  return true
}

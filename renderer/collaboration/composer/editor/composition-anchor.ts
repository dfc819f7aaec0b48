import { Extension } from '@tiptap/core'
import { type EditorState, Plugin, PluginKey, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { type ComposerNode, isAttachmentType } from '../document/composer-document.ts'

type Anchor = { from: number; to: number } | null

const anchorKey = new PluginKey<Anchor>('collaborationCompositionAnchor')

/**
 * An input method composes inside a text node, and beside an attachment there is none: the first letter would be
 * committed on its own. So a space is lent for as long as the composition runs.
 */
export const CollaborationComposition = Extension.create<object, { removal?: ReturnType<typeof setTimeout> }>({
  name: 'collaborationComposition',
  addStorage: () => ({}),
  onDestroy() {
    clearTimeout(this.storage.removal)
  },
  addProseMirrorPlugins() {
    const { storage } = this
    return [
      new Plugin<Anchor>({
        key: anchorKey,
        state: { init: () => null, apply: followAnchor },
        props: {
          handleDOMEvents: {
            compositionstart: insertAnchor,
            compositionend(view) {
              clearTimeout(storage.removal)
              // The input method's own last change comes first.
              storage.removal = setTimeout(() => removeAnchor(view))
            },
          },
        },
      }),
    ]
  },
})

/** The document without the lent space, as it is or as it would be after `transaction`. */
export function documentWithoutAnchor(state: EditorState, transaction = state.tr): ComposerNode {
  const anchor = followAnchor(transaction, anchorKey.getState(state) ?? null)
  const { doc } = transaction
  return (anchor ? doc.replace(anchor.from, anchor.to, doc.slice(0, 0)) : doc).toJSON()
}

function followAnchor(transaction: Transaction, anchor: Anchor): Anchor {
  const given: Anchor | undefined = transaction.getMeta(anchorKey)
  if (given !== undefined || !anchor) return given ?? null
  const from = transaction.mapping.mapResult(anchor.from, 1)
  const to = transaction.mapping.mapResult(anchor.to, -1)
  const isWhole = !from.deleted && !to.deleted && to.pos === from.pos + 1
  return isWhole && transaction.doc.textBetween(from.pos, to.pos) === ' ' ? { from: from.pos, to: to.pos } : null
}

function insertAnchor(view: EditorView): void {
  const { selection, tr } = view.state
  const cursor = selection instanceof TextSelection ? selection.$cursor : null
  if (view.composing || anchorKey.getState(view.state) || !cursor || cursor.textOffset > 0) return
  if (![cursor.nodeBefore, cursor.nodeAfter].some(node => isAttachmentType(node?.type.name))) return
  const anchor = { from: cursor.pos, to: cursor.pos + 1 }
  tr.insertText(' ').setSelection(TextSelection.create(tr.doc, anchor.to))
  view.dispatch(tr.setMeta(anchorKey, anchor).setMeta('addToHistory', false))
}

function removeAnchor(view: EditorView): void {
  const anchor = anchorKey.getState(view.state)
  if (view.isDestroyed || view.composing || !anchor) return
  view.dispatch(view.state.tr.delete(anchor.from, anchor.to).setMeta(anchorKey, null).setMeta('addToHistory', false))
}

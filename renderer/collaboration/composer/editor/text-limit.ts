import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { maxTextLength, textLengthOf } from '../document/composer-document.ts'
import { documentWithoutAnchor } from './composition-anchor.ts'

interface TextLimitOptions {
  /** A key that does nothing at the limit explains itself. A long paste that leaves no trace doesn't. */
  onPasteRefused: () => void
}

export const CollaborationTextLimit = Extension.create<TextLimitOptions>({
  name: 'collaborationTextLimit',
  addProseMirrorPlugins() {
    const { onPasteRefused } = this.options
    return [
      new Plugin({
        filterTransaction(transaction, state) {
          if (!transaction.docChanged) return true
          const length = textLengthOf(documentWithoutAnchor(state, transaction))
          // A stored draft that is too long can still be shortened.
          const fits = length <= maxTextLength || length < textLengthOf(documentWithoutAnchor(state))
          if (!fits && ['paste', 'drop'].includes(transaction.getMeta('uiEvent'))) onPasteRefused()
          return fits
        },
      }),
    ]
  },
})

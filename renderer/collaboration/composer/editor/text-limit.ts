import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { maxTextLength, textLengthOf } from '../document/composer-document.ts'
import { documentWithoutAnchor } from './composition-anchor.ts'

export const CollaborationTextLimit = Extension.create({
  name: 'collaborationTextLimit',
  addProseMirrorPlugins: () => [
    new Plugin({
      filterTransaction(transaction, state) {
        if (!transaction.docChanged) return true
        const length = textLengthOf(documentWithoutAnchor(state, transaction))
        // A stored draft that is too long can still be shortened.
        return length <= maxTextLength || length < textLengthOf(documentWithoutAnchor(state))
      },
    }),
  ],
})

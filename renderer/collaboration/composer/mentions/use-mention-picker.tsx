/*
 * Connects the editor, the member search and the popup. Transactions and the end of a composition
 * tell the store what stands before the cursor, and the store's state draws the list. Keys come in
 * through keyDown, which moves through the list, closes it or puts the chosen member into the
 * text.
 */
import type { Editor, EditorEvents } from '@tiptap/core'
import { type ReactNode, useEffect } from 'react'
import { useOwnedStore } from '../../../base/index.ts'
import { isComposing } from '../../../ui/index.ts'
import { nodeNames } from '../document/composer-document.ts'
import { MentionList } from './mention-list.tsx'
import { mentionQueryAt } from './mention-query.ts'
import { type MentionMember, MentionStore } from './mention-store.ts'

interface MentionPicker {
  /** Returns whether the popup took the key. */
  keyDown: (event: KeyboardEvent) => boolean
  picker: ReactNode
}

export function useMentionPicker(editor: Editor | null, groupId: string | undefined): MentionPicker {
  const store = useOwnedStore(() => new MentionStore(groupId))
  useEffect(() => (editor && !editor.isDestroyed ? followEditor(editor, store) : undefined), [editor, store])

  function choose(member: MentionMember | undefined): void {
    // The query doubles as the range to replace: its from and to cover the "@" and the text after
    // it, so the mention takes the place of both.
    const { query } = store.state
    if (!member || !query) return
    const mention = { type: nodeNames.mention, attrs: { principalId: member.principal_id, label: member.display_name } }
    editor
      ?.chain()
      .focus()
      .insertContentAt(query, [mention, { type: 'text', text: ' ' }])
      .run()
    store.follow(undefined)
  }

  function keyDown(event: KeyboardEvent): boolean {
    const { query, members, activeIndex } = store.state
    // During a composition the arrows and Enter belong to the input method, even with the popup
    // open.
    if (!query || isComposing(event)) return false
    if (event.key === 'Escape') store.follow(undefined)
    else if (event.key === 'ArrowUp') store.activate(activeIndex - 1)
    else if (event.key === 'ArrowDown') store.activate(activeIndex + 1)
    else if (event.key === 'Enter' || event.key === 'Tab') choose(members[activeIndex])
    else return false
    // Enter and Tab count as taken even if no member is listed yet, so they do nothing else while
    // the popup is open.
    return true
  }

  // Without a group there is no list, and the store ignores every query, so keyDown takes no key.
  return { keyDown, picker: groupId && <MentionList store={store} groupId={groupId} onChoose={choose} /> }
}

function followEditor(editor: Editor, store: MentionStore): () => void {
  // Kept for the cleanup, which then needn't ask the editor for its view again.
  const { dom } = editor.view
  const readQuery = () => store.follow(mentionQueryAt(editor.state))

  function onTransaction({ transaction }: EditorEvents['transaction']): void {
    // A paste closes the popup even if it ends in something like a mention. Other edits read the
    // query anew. A move of the cursor can only close the popup, so after Escape it stays closed
    // until the text changes or a composition ends.
    if (transaction.getMeta('uiEvent') === 'paste') store.follow(undefined)
    else if (transaction.docChanged && !editor.view.composing) readQuery()
    else if (editor.state.selection.from !== store.state.query?.to) store.follow(undefined)
  }

  editor.on('transaction', onTransaction)
  // A name in Chinese is complete before its composition ends, so no edit follows that would search for it.
  dom.addEventListener('compositionend', readQuery)
  return () => {
    editor.off('transaction', onTransaction)
    dom.removeEventListener('compositionend', readQuery)
  }
}

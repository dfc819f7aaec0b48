/*
 * Ties the life of an editor to a store. One effect creates the editor, wires its callbacks to the
 * store and destroys it again. A layout effect then carries over what may change in between,
 * namely whether it is editable and its placeholder, without making a new editor.
 */
import type { Editor } from '@tiptap/core'
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { ComposerStore } from '../composer-store.ts'
import { asComposerEditor, createEditor } from './create-editor.ts'

interface EditorProps {
  editable: boolean
  placeholder: string
  onKeyDown: (event: KeyboardEvent) => boolean
}

/** An editor for as long as the store lives. */
export function useComposerEditor(store: ComposerStore, props: EditorProps): Editor | null {
  const { editable, placeholder } = props
  const [editor, setEditor] = useState<Editor | null>(null)
  // Reaches the handler of the latest render, so a new handler doesn't rebuild the editor and lose
  // its undo history.
  const onKeyDown = useEffectEvent(props.onKeyDown)
  const hadFocus = useRef(false)

  useEffect(() => {
    // A store that has ended gets no editor, and the hook goes on returning null.
    if (store.ended) return
    const made = createEditor({
      getImage: clientId => store.attachment(clientId),
      onKeyDown: event => onKeyDown(event),
      onEdit: document => store.noteEdit(document),
      onFiles: files => void store.addFiles(files),
      onSend: () => store.send(),
      onPasteRefused: () => store.reportTooLong(),
    })
    setEditor(made)
    void store.attachEditor(asComposerEditor(made))
    return () => {
      setEditor(null)
      made.destroy()
    }
  }, [store])

  useLayoutEffect(() => {
    if (!editor || editor.isDestroyed) return
    const attributes = {
      role: 'textbox',
      'aria-multiline': 'true',
      'aria-label': placeholder,
      'aria-readonly': String(!editable),
      'data-placeholder': placeholder,
    }
    // An editor that turns read-only loses the focus, as it does while a first message opens its conversation.
    const wantsFocusBack = editable && hadFocus.current && document.activeElement === document.body
    // Has to be read before setOptions, which takes the focus away. The focus is given back only
    // if nothing else has received it meanwhile.
    hadFocus.current = !editable && editor.view.hasFocus()
    // The present editorProps are spread in because they hold the key, paste and drop handlers,
    // which would otherwise be lost.
    editor.setOptions({ editable, editorProps: { ...editor.options.editorProps, attributes } })
    if (wantsFocusBack) editor.view.focus()
  }, [editor, editable, placeholder])

  return editor
}

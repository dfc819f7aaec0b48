import type { Editor } from '@tiptap/core'
import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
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
  const onKeyDown = useEffectEvent(props.onKeyDown)

  useEffect(() => {
    if (store.ended) return
    const made = createEditor({
      getImage: clientId => store.attachment(clientId),
      onKeyDown: event => onKeyDown(event),
      onEdit: document => store.noteEdit(document),
      onFiles: files => void store.addFiles(files),
      onSend: () => store.send(),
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
    editor.setOptions({ editable, editorProps: { ...editor.options.editorProps, attributes } })
  }, [editor, editable, placeholder])

  return editor
}

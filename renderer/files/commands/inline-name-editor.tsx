/*
 * Shows a text field in a tree row for naming a new entry or renaming one. Enter and loss of focus
 * both send the name to the command store, which decides whether it counts, while Escape drops the
 * editor. The field keeps its own text, so the store sees it only on commit.
 */
import { type CSSProperties, type FocusEvent, type KeyboardEvent, useEffect, useRef } from 'react'
import { nameOf } from '../../../lib/pure/text/project-paths.ts'
import { stemLength } from '../../../lib/pure/text/stem-length.ts'
import { FileTreeIcon, fileWorkspaceClasses } from '../../base/index.ts'
import { Input, isComposing, isEnter } from '../../ui/index.ts'
import type { CommandStore, InlineEditor } from './command-store.ts'

interface InlineNameEditorProps {
  commands: CommandStore
  editor: InlineEditor
  depth: number
}

export function InlineNameEditor({ commands, editor, depth }: InlineNameEditorProps) {
  const field = useRef<HTMLInputElement>(null)
  const isDirectory = editor.kind === 'directory'
  const name = editor.mode === 'rename' ? nameOf(editor.path) : ''
  const createLabel = isDirectory ? '新建文件夹名称' : '新建文件名称'

  // A rename starts with the first part of the name selected, up to stemLength, and a new entry
  // starts empty.
  useEffect(() => {
    field.current?.focus()
    field.current?.setSelectionRange(0, stemLength(name))
  }, [name])

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    // Keys typed into the name must not reach the key handlers of the elements around it.
    event.stopPropagation()
    // The blur that may follow commits again. That does nothing, because the store marks the
    // editor as attempted before it sends the name. During composition Escape belongs to the input
    // method.
    if (isEnter(event)) void commands.commitInlineEdit(event.currentTarget.value)
    else if (event.key === 'Escape' && !isComposing(event.nativeEvent)) commands.cancelInlineEdit()
  }

  function onBlur({ currentTarget }: FocusEvent<HTMLInputElement>) {
    // The focus also leaves when the explorer folds away, which is no decision about the name.
    if (currentTarget.checkVisibility()) void commands.commitInlineEdit(currentTarget.value)
  }

  return (
    <div className={`${fileWorkspaceClasses.row} vrd-inline-name`} style={{ '--depth': depth } as CSSProperties}>
      <FileTreeIcon kind={editor.kind} name={name} />
      <Input
        ref={field}
        aria-label={editor.mode === 'rename' ? '重命名' : createLabel}
        placeholder={isDirectory ? '文件夹名称' : '文件名'}
        defaultValue={name}
        spellCheck={false}
        onKeyDown={onKeyDown}
        onBlur={onBlur}
      />
    </div>
  )
}

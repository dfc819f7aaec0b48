/*
 * Builds the composer's text editor and wraps it for the store behind a small interface. Keys,
 * pasted or dropped files and edits leave through the callbacks given to createEditor, while
 * documents come in through asComposerEditor. Pasted content is cut down to plain text and files,
 * so foreign markup doesn't enter the draft that way. Keys are offered to onKeyDown before Enter
 * gets its own meaning.
 */
import { Editor } from '@tiptap/core'
import { Document } from '@tiptap/extension-document'
import { HardBreak } from '@tiptap/extension-hard-break'
import { Paragraph } from '@tiptap/extension-paragraph'
import { Text } from '@tiptap/extension-text'
import { Dropcursor, UndoRedo } from '@tiptap/extensions'
import { Fragment, Slice } from '@tiptap/pm/model'
import { EditorState, Selection, TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { carriesFiles } from '../../../base/index.ts'
import { isComposing } from '../../../ui/index.ts'
import type { ComposerEditor } from '../composer-store.ts'
import { type ComposerNode, nodeNames, paragraphsOf } from '../document/composer-document.ts'
import { CollaborationComposition, documentWithoutAnchor } from './composition-anchor.ts'
import type { DraftAttachmentOptions } from './draft-attachment-view.tsx'
import { CollaborationDraftSticker, CollaborationMention, draftAttachmentNode } from './nodes.ts'
import { CollaborationTextLimit } from './text-limit.ts'

interface EditorDependencies extends DraftAttachmentOptions {
  /** Asked first for every key. Returns whether it took the key. */
  onKeyDown: (event: KeyboardEvent) => boolean
  onEdit: (document: ComposerNode) => void
  onFiles: (files: File[]) => void
  onSend: () => void
  onPasteRefused: () => void
}

/** Paragraphs, line breaks and our own tokens. It is read-only until the draft is restored. */
export function createEditor({
  getImage,
  onKeyDown,
  onEdit,
  onFiles,
  onSend,
  onPasteRefused,
}: EditorDependencies): Editor {
  function handleEnter(event: KeyboardEvent): boolean {
    // Enter belongs to the input method here. Taking it keeps a half-composed message from being
    // sent or split.
    if (isComposing(event)) return true
    // Checked before Shift and Alt, so Ctrl+Shift+Enter breaks the line as well. Shift or Alt
    // alone leaves Enter to the editor's own key bindings.
    if (event.ctrlKey || event.metaKey) editor.commands.setHardBreak()
    else if (event.shiftKey || event.altKey) return false
    else onSend()
    return true
  }

  function handlePaste(view: EditorView, { clipboardData }: ClipboardEvent): boolean {
    // Bare text takes the editor's normal way. The null check also ends the recursion: pasteText
    // below calls the paste handlers again, with an event that has no clipboard data.
    if (!clipboardData || (clipboardData.files.length === 0 && !clipboardData.types.includes('text/html'))) return false
    const text = clipboardData.getData('text/plain')
    if (text) view.pasteText(text)
    // Comes after the text, so that the text is in place before files are added. The list is empty
    // when only HTML was pasted.
    onFiles([...clipboardData.files])
    return true
  }

  const editor = new Editor({
    editable: false,
    injectCSS: false,
    coreExtensionOptions: { clipboardTextSerializer: { blockSeparator: '\n' } },
    extensions: [
      ...[Document, Paragraph, Text, HardBreak, UndoRedo, Dropcursor],
      draftAttachmentNode(nodeNames.image, { getImage }),
      CollaborationDraftSticker,
      draftAttachmentNode(nodeNames.file, { getImage }),
      CollaborationTextLimit.configure({ onPasteRefused }),
      ...[CollaborationMention, CollaborationComposition],
    ],
    editorProps: {
      // The order matters: whoever takes the key first, such as an open popup, keeps Enter from
      // sending.
      handleKeyDown: (_, event) => onKeyDown(event) || (event.key === 'Enter' && handleEnter(event)),
      handlePaste,
      // The kit's own parser would swallow empty lines.
      clipboardTextParser: (text, _, __, { state }) =>
        new Slice(Fragment.fromJSON(state.schema, paragraphsOf(text)), 1, 1),
      handleDOMEvents: { drop: moveCursorToDroppedFiles },
    },
    // The space lent to a composition is taken out first, so it never reaches a draft by this way.
    onUpdate: () => onEdit(documentWithoutAnchor(editor.state)),
  })
  return editor
}

/** The event goes on to the composer, which adds the files at the cursor. */
function moveCursorToDroppedFiles(view: EditorView, event: DragEvent): boolean {
  // A drag that began in this editor moves one of its own tokens, and ProseMirror handles that
  // itself.
  if (view.dragging || !carriesFiles(event.dataTransfer)) return false
  const { tr } = view.state
  const place = view.posAtCoords({ left: event.clientX, top: event.clientY })
  // Without a position under the pointer the cursor stays where it was.
  if (place) view.dispatch(tr.setSelection(TextSelection.near(tr.doc.resolve(place.pos))))
  return true
}

export function asComposerEditor(editor: Editor): ComposerEditor {
  return {
    isComposing: () => editor.view.composing,
    focus: () => editor.commands.focus(),
    show(document) {
      const doc = editor.schema.nodeFromJSON(document)
      // Throws on a document the schema doesn't allow, while the old state is still in place. The
      // new state is set without a transaction, so onEdit isn't called and the text limit doesn't
      // turn away a stored draft that is too long.
      doc.check()
      // A new state, because an undo must not bring back the nodes of attachments that have left.
      editor.view.updateState(
        EditorState.create({ doc, selection: Selection.atEnd(doc), plugins: editor.state.plugins }),
      )
    },
    // Unlike show, this is a transaction: it can be undone, and the text limit can refuse it.
    replace: document => editor.chain().setContent(document).focus('end').run(),
    insert: nodes => editor.chain().focus().insertContent(nodes).run(),
  }
}

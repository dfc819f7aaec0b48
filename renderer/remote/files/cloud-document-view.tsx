/*
 * Shows one open document under its toolbar, either in the editor or as a rendered preview. Both
 * work on the buffer in the files store, so switching between them loses no edits and the preview
 * shows unsaved text. Saving, by button or by key, goes through the same store.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { DocumentToolbar, FileEditor } from '../../base/index.ts'
import { FilePreviewHost, type FollowPicture } from '../../previews/index.ts'
import { Button, type OpenFile, type OpenWebLink } from '../../ui/index.ts'
import { type CloudDocument, type CloudFilesStore, isDirty } from './cloud-files-store.ts'

interface CloudDocumentViewProps {
  files: CloudFilesStore
  document: CloudDocument
  /**
   * A hidden document must not react to the save key.
   */
  visible: boolean
  /** It can't be saved or quoted now. */
  locked: boolean
  busy: boolean
  onReference: (path: string) => void
  onFile: OpenFile
  onWebLink: OpenWebLink
  followPicture: FollowPicture
}

export function CloudDocumentView(props: CloudDocumentViewProps) {
  const { files, document, locked, busy, onFile, onWebLink, followPicture } = props
  const { path, editable, editing } = document
  // State and not a ref: the element exists only after the first render, and setting it renders
  // again, so that the preview receives it.
  const [toolbarSlot, setToolbarSlot] = useState<HTMLElement | null>(null)
  const dirty = isDirty(document)
  // While locked, the key is still caught but saves nothing, so the browser's own save dialog
  // stays away. A document without changes leaves the key to the browser.
  useSaveKey(props.visible && editable && dirty, () => !locked && files.save(path))

  return (
    <>
      <DocumentToolbar>
        <div
          ref={setToolbarSlot}
          className={document.kind === 'sequence' ? 'vrd-sequence-toolbar-slot' : 'vrd-image-toolbar-slot'}
        />
        <Button variant="ghost" disabled={busy} onClick={() => files.download(document)}>
          下载
        </Button>
        <Button variant="ghost" disabled={locked} onClick={() => props.onReference(path)}>
          引用
        </Button>
        {editable && (
          <Button variant="ghost" onClick={() => files.change(path, { editing: !editing })}>
            {editing ? '渲染' : '编辑'}
          </Button>
        )}
        {editable && (editing || dirty) && (
          <Button variant="primary" disabled={locked || busy || !dirty} onClick={() => files.save(path)}>
            保存
          </Button>
        )}
      </DocumentToolbar>
      {editable && editing ? (
        <FileEditor file={document} onEdit={buffer => files.change(path, { buffer })} />
      ) : (
        <div className="vrd-rendered-file">
          <FilePreviewHost
            file={{ ...document, text: document.buffer }}
            imageToolbar={toolbarSlot}
            onFile={onFile}
            onWebLink={onWebLink}
            followPicture={followPicture}
          />
        </div>
      )}
    </>
  )
}

function useSaveKey(enabled: boolean, save: () => unknown): void {
  // Sees the `save` of the latest render, and with it the current lock and path, without a new
  // listener each time.
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    // With Shift or Caps Lock the key arrives as a capital S.
    if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 's') return
    event.preventDefault()
    save()
  })
  useEffect(() => {
    if (!enabled) return
    const listening = new AbortController()
    window.addEventListener('keydown', event => onKey(event), { signal: listening.signal })
    // Aborting the signal removes the listener.
    return () => listening.abort()
  }, [enabled])
}

/*
 * Shows a file in a dialog with a bar for saving, downloading and closing, a gallery bar where
 * there is a gallery, and a body that scrolls. The body holds one of three things: an error with a
 * retry, the content once loading is over, or the waiting view. The kind carried by the loaded
 * content then decides how it is rendered. Nothing is fetched here: state and callbacks come in as
 * props.
 */
import { type KeyboardEvent, useRef } from 'react'
import { useMessages } from '../../i18n/index.ts'
import {
  Button,
  CloseButton,
  Dialog,
  DialogContent,
  DialogTitle,
  EmptyState,
  Icon,
  MessageBody,
  Notice,
} from '../../ui/index.ts'
import type { CollaborationFileEntry } from '../history/file-entries.ts'
import { ArchiveTable } from './archive-table.tsx'
import type { PreviewContent } from './load-preview.ts'
import { PdfPages } from './pdf-pages.tsx'
import { isMarkdownFile } from './preview-kinds.ts'
import { GalleryBar, PreviewFailure, PreviewWaiting, useFocusKept } from './preview-parts.tsx'
import { galleryStatus, isPlainKey, type PreviewProps, pageByArrowKey } from './preview-props.ts'
import './preview.css'

interface FileDialogProps extends PreviewProps {
  entry: CollaborationFileEntry
  content?: PreviewContent
  /**
   * Governs the save and download buttons only. What the body shows follows from `error`,
   * `loading` and `content`.
   */
  hasAccess: boolean
}

export function FileDialog(props: FileDialogProps) {
  const { name, error, content, gallery, hasAccess, saved, onSave, onClose } = props
  const { translate } = useMessages('collaboration')
  const body = useRef<HTMLDivElement>(null)
  const closeButton = useRef<HTMLButtonElement>(null)
  useFocusKept(body)

  function onKeyDown(event: KeyboardEvent) {
    // In a field the arrow keys move the caret or the choice, so they mustn't page there.
    // closest() also finds a field around the target, such as an editable block around a bold
    // word.
    const isInField =
      event.target instanceof Element && event.target.closest('input, textarea, select, [contenteditable]')
    if (isPlainKey(event) && !isInField) pageByArrowKey(event, gallery)
  }

  // The built-in close button is turned off because the header has its own, whose ref takes the
  // focus on opening.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        size="lg"
        className="collaboration-file-dialog"
        showCloseButton={false}
        onKeyDown={onKeyDown}
        onOpenAutoFocus={() => closeButton.current?.focus()}
      >
        <header className="vrd-bar">
          <small>{translate('direct.previewTitle')}</small>
          <DialogTitle title={name}>{name}</DialogTitle>
          <span className="vrd-spacer" />
          {onSave && (
            <Button variant="ghost" disabled={props.saving || saved || !hasAccess} onClick={onSave}>
              <Icon name={saved ? 'Check' : 'CloudUpload'} />
              {saved ? '已保存' : translate('direct.saveToLibrary')}
            </Button>
          )}
          <Button variant="ghost" disabled={props.downloading || !hasAccess} onClick={props.onDownload}>
            <Icon name="Download" />
            {translate('direct.downloadFile')}
          </Button>
          <CloseButton ref={closeButton} label={translate('direct.closePreview')} onClick={onClose} />
        </header>
        {props.actionError && (
          <Notice flush role="alert">
            {props.actionError}
          </Notice>
        )}
        {gallery && <GalleryBar gallery={gallery} status={galleryStatus(gallery)} />}
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it. */}
        <div ref={body} className="collaboration-file-body" tabIndex={0}>
          {error && <PreviewFailure text={error} onRetry={props.onRetry} />}
          {!error &&
            (content && !props.loading ? <Content {...props} content={content} scroller={body} /> : <PreviewWaiting />)}
        </div>
      </DialogContent>
    </Dialog>
  )
}

interface ContentProps extends FileDialogProps {
  content: PreviewContent
  /**
   * Derived from the props of PdfPages, so that the two types can't drift apart.
   */
  scroller: Parameters<typeof PdfPages>[0]['scroller']
}

function Content({ content, entry, name, scroller }: ContentProps) {
  const { translate } = useMessages('collaboration')
  switch (content.kind) {
    case 'text':
      return (
        <>
          {content.truncated && <Notice flush>{translate('direct.previewTruncated')}</Notice>}
          <div className="collaboration-file-text">
            <MessageBody text={content.text} isMarkdown={isMarkdownFile(entry)} />
          </div>
        </>
      )
    case 'pdf':
      return <PdfPages file={content.file} name={name} scroller={scroller} />
    case 'archive':
      return <ArchiveTable listing={content.listing} />
    case 'audio':
    case 'video': {
      // The kind doubles as the tag name, so 'audio' renders an audio element. The capital letter
      // is needed, since JSX would take a lowercase `player` for a literal tag.
      const Player = content.kind
      return <Player className="collaboration-file-player" src={content.url} controls />
    }
    // Takes 'unsupported' and also 'image', which has no case of its own in this dialog.
    default:
      return <EmptyState icon="Download" heading={translate('direct.previewUnsupported')} />
  }
}

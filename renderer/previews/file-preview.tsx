/*
 * Draws one file with the viewer that `chooseViewer` names for it, and hands that viewer the parts
 * of the file it needs. The image, PDF and sequence viewers also get the host's toolbar element
 * for their controls. Markdown and plain text share one message body, which takes the link and
 * file callbacks and finds the picture callback through a context. The sequence viewer is loaded
 * when it is first drawn, behind a loading notice.
 */
import { lazy, type ReactNode, Suspense } from 'react'
import type { PreviewFile } from '../../common/files/index.ts'
import { EmptyState, MessageBody, type OpenFile, type OpenWebLink } from '../ui/index.ts'
import { chooseViewer } from './choose-viewer.ts'
import { ImageZoomViewer } from './image/image-zoom-viewer.tsx'
import { PdfViewer } from './pdf/pdf-viewer.tsx'
import { StructureViewer } from './structure/structure-viewer.tsx'
import { TablePreview } from './table/table-preview.tsx'
import { LargeText } from './text/large-text.tsx'
import { drawTextPicture, type FollowPicture, FollowPictureContext } from './text/text-picture.tsx'
import './file-preview.css'

/**
 * `lazy` expects a module with a default export, so the named one is wrapped as `default`.
 */
const LocalSequencePreview = lazy(async () => ({
  default: (await import('./sequence/local-sequence-preview.tsx')).LocalSequencePreview,
}))

export interface FilePreviewProps {
  file: PreviewFile
  /** The place in the host's toolbar for a viewer's controls. Without it a viewer shows its own toolbar. */
  imageToolbar?: Element | null
  onFile?: OpenFile
  onWebLink?: OpenWebLink
  /** Another function reads the pictures anew. */
  followPicture?: FollowPicture
}

export function FilePreview(props: FilePreviewProps): NonNullable<ReactNode> {
  const { file, imageToolbar, onFile, onWebLink } = props
  const viewer = chooseViewer(file)
  // There is no default branch: the return type excludes undefined, so under strict null checks a
  // viewer added to the union without a case here is a type error.
  switch (viewer) {
    case 'image':
      // The key gives another path a fresh zoom, while new bytes under the same path keep the
      // user's.
      return <ImageZoomViewer key={file.path} file={file} toolbarTarget={imageToolbar} />
    case 'pdf':
      return <PdfViewer key={file.path} dataURL={file.dataURL ?? ''} name={file.name} toolbarTarget={imageToolbar} />
    case 'audio':
    case 'video':
      // The viewer's name doubles as the tag: `audio` draws an audio element, `video` a video
      // element.
      return <MediaPreview Player={viewer} file={file} />
    case 'structure':
      return <StructureViewer name={file.name} text={file.text} />
    case 'sequence':
      // `chooseViewer` returns this viewer just when `file.sequence` is set, so the check below
      // serves the type. Keyed by token, another grant mounts the viewer anew.
      return (
        <Suspense
          fallback={
            <p className="vrd-viewer-loading" role="status">
              正在加载序列查看器…
            </p>
          }
        >
          {file.sequence && (
            <LocalSequencePreview key={file.sequence.token} grant={file.sequence} toolbarTarget={imageToolbar} />
          )}
        </Suspense>
      )
    case 'binary':
      return <UnsupportedFile />
    case 'largeText':
      return <LargeText text={file.text} />
    case 'table':
      return <TablePreview text={file.text} />
    case 'markdown':
    case 'text':
      return (
        <div className="vrd-text-preview">
          <FollowPictureContext value={props.followPicture}>
            <MessageBody
              text={file.text}
              isMarkdown={viewer === 'markdown'}
              drawPicture={drawTextPicture}
              onFile={onFile}
              onWebLink={onWebLink}
            />
          </FollowPictureContext>
        </div>
      )
  }
}

function MediaPreview({ Player, file }: { Player: 'audio' | 'video'; file: PreviewFile }) {
  return (
    <div className="vrd-media-preview">
      <Player controls src={file.dataURL} aria-label={file.name} />
    </div>
  )
}

function UnsupportedFile() {
  return <EmptyState className="vrd-unsupported-file" role="status" icon="File" heading="该类文件暂时不支持显示。" />
}

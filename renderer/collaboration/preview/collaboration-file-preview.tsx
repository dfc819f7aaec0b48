import { useEffect, useMemo, useRef, useState } from 'react'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { useStableCallback, useStore } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { type CollaborationFileEntry, imageEntryKey, isImageEntry } from '../history/file-entries.ts'
import { invalidateCollaborationImage } from '../media/window-media.ts'
import { FileDialog } from './file-dialog.tsx'
import { FilePreviewStore } from './file-preview-store.ts'
import { CollaborationImageViewer } from './image-viewer.tsx'
import type { GalleryState, PreviewProps } from './preview-props.ts'

interface CollaborationFilePreviewProps {
  message: CollaborationFileEntry
  onClose: () => void
  /** Saves it to the drive. */
  onSave?: () => Promise<unknown>
  gallery?: GalleryState
  /** The gallery's reason why this picture can't be shown. */
  unavailable?: string
  onRetryAccess?: () => void
  /** The picture as the gallery has loaded it. Its address is empty until then. */
  preparedImage?: { url: string }
}

/** Opens one file of a message: a picture in the viewer, anything else in a dialog. */
export function CollaborationFilePreview(props: CollaborationFilePreviewProps) {
  const { message: entry, preparedImage, unavailable = '', onSave, onClose } = props
  const { translate } = useMessages('collaboration')
  const [retries, setRetries] = useState(0)
  const store = usePreviewStore(props, retries)
  const closing = useRef<AbortController>(undefined)
  useEffect(() => {
    closing.current = new AbortController()
    return () => closing.current?.abort()
  }, [])
  const { access, content, loadFailed, failedAction, ...flags } = useStore(store)
  const name = withoutDirectionMarks(entry.file_name || translate('direct.unnamedFile'))
  const hasAccess = access === 'allowed' || (access === 'checking' && Boolean(preparedImage?.url))
  const actionErrors = { download: 'direct.fileDownloadFailed', save: 'direct.fileSaveFailed' } as const

  const shared: PreviewProps = {
    ...flags,
    name,
    gallery: props.gallery,
    loading: !hasAccess || (preparedImage ? !preparedImage.url : !content && !loadFailed),
    error:
      unavailable ||
      (access === 'unavailable' ? '文件暂不可访问，请重试。' : '') ||
      (loadFailed ? translate('direct.filePreviewFailed') : ''),
    actionError: failedAction ? translate(actionErrors[failedAction]) : '',
    onDownload: () => store.download(name, closing.current?.signal),
    onSave: onSave && (() => store.save(onSave)),
    onClose,
    onRetry() {
      for (const path of preparedImage ? [] : [entry.content_path, entry.preview_path]) {
        if (path) invalidateCollaborationImage(path)
      }
      props.onRetryAccess?.()
      setRetries(retries + 1)
    },
  }

  if (preparedImage || content?.kind === 'image' || isImageEntry(entry)) {
    const url = preparedImage?.url ?? (content?.kind === 'image' ? content.url : '')
    const error = shared.error || (content && content.kind !== 'image' ? translate('direct.previewUnsupported') : '')
    return <CollaborationImageViewer {...shared} url={url} error={error} />
  }
  return <FileDialog {...shared} entry={entry} content={content} hasAccess={hasAccess && !unavailable} />
}

/** Each file and each retry gets a new store, while the dialog stays where it was moved to. */
function usePreviewStore({ message: entry, preparedImage, onClose }: CollaborationFilePreviewProps, retries: number) {
  const onAccountChange = useStableCallback(onClose)
  const look = `${retries} ${imageEntryKey(entry)}`
  const isPrepared = preparedImage !== undefined
  // biome-ignore lint/correctness/useExhaustiveDependencies: `look` stands for the entry, which may be made anew.
  const store = useMemo(() => new FilePreviewStore({ entry, isPrepared, onAccountChange }), [look, isPrepared])
  useEffect(() => store.start(), [store])
  return store
}

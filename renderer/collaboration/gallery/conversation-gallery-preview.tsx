/*
 * Shows a file of a conversation, as a gallery with neighbours if there is a picture source and as
 * a single preview otherwise. In the gallery the pager decides which entry is current, while the
 * gallery store supplies the picture that is shown or the error. The two can differ while a
 * picture loads, and the render below reconciles them. Recalls and the latest sequence flow from
 * the props into the stores through effects.
 */
import { useEffect, useLayoutEffect } from 'react'
import type { ConversationRef } from '../../../common/account/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { canSaveToDrive, saveEntryToDrive } from '../content/file-transfers.ts'
import type { CollaborationFileEntry } from '../history/file-entries.ts'
import { CollaborationFilePreview } from '../preview/collaboration-file-preview.tsx'
import { withdrawnText } from './gallery-image-cache.ts'
import type { GallerySource } from './gallery-source.ts'
import { GalleryStore } from './gallery-store.ts'
import { ImageGalleryPager } from './image-gallery-pager.ts'

interface GalleryPreviewProps {
  conversation: ConversationRef
  file: CollaborationFileEntry
  /** None for a file that isn't a picture. */
  source?: GallerySource
  recalledIds: ReadonlySet<string>
  latestSequence: number
  onClose: () => void
}

export function ConversationGalleryPreview({ source, ...props }: GalleryPreviewProps) {
  const { conversation, file, onClose } = props
  if (source) return <Gallery source={source} {...props} />
  return <CollaborationFilePreview message={file} onSave={saverOf(conversation, file)} onClose={onClose} />
}

function Gallery(props: GalleryPreviewProps & { source: GallerySource }) {
  const { conversation, file, source, recalledIds, latestSequence } = props
  const store = useOwnedStore(() => new GalleryStore(conversation, new ImageGalleryPager(source, file)))
  const { pager } = store
  const { shown } = useStore(store)
  const { items, current, busy } = useStore(pager)
  // A layout effect, so the store learns of a recall before the browser paints.
  useLayoutEffect(() => store.takeRecalls(recalledIds), [store, recalledIds])
  useEffect(() => pager.notifyLatest(latestSequence), [pager, latestSequence])

  const isRecalled = recalledIds.has(current.message_id)
  // While the next picture loads, the previous entry stays, so that the picture, its position and
  // its saving all refer to the same file. A recalled current entry replaces it at once.
  const entry = (!isRecalled && shown?.entry) || current
  const unavailable = isRecalled ? withdrawnText : (shown?.error ?? '')
  // The position is the index plus one: index 2 gives 3. An entry that isn't in the list has index
  // -1, which gives 0 and so falls back to 1.
  return (
    <CollaborationFilePreview
      message={entry}
      preparedImage={{ url: (!unavailable && shown?.url) || '' }}
      unavailable={unavailable}
      gallery={{
        previous: pager.available('before'),
        next: pager.available('after'),
        busy,
        pending: !unavailable && shown?.entry !== current,
        message: pager.message,
        position: `第 ${items.indexOf(entry) + 1 || 1} 张 · 当前已加载 ${items.length} 张`,
        move: direction => void pager.move(direction),
      }}
      onRetryAccess={() => store.retry()}
      onSave={saverOf(conversation, entry)}
      onClose={props.onClose}
    />
  )
}

function saverOf(conversation: ConversationRef, entry: CollaborationFileEntry) {
  // Without a function there is nothing to call for an entry that can't be saved.
  return canSaveToDrive(entry) ? () => saveEntryToDrive(conversation, entry) : undefined
}

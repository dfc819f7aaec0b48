/*
 * Keeps track of which file a conversation page has open for preview and builds the view for it.
 * `open` stores the file with the scope it was opened in, and a later render drops it when that
 * scope or the page's activity no longer matches. Images also get a source to page through, while
 * other files are previewed alone.
 */
import { useEffect, useState } from 'react'
import type { ConversationRef } from '../../../common/account/index.ts'
import { onWindowEvent, useStableCallback } from '../../base/index.ts'
import { type CollaborationFileEntry, imageEntryKey, isImageEntry } from '../history/file-entries.ts'
import type { MessageWindow } from '../history/message-window.ts'
import { ConversationGalleryPreview } from './conversation-gallery-preview.tsx'
import { conversationImageSource, type GallerySource } from './gallery-source.ts'

interface PreviewContext extends ConversationRef {
  /** The signed-in principal. */
  owner: string
  /** The page shows this conversation. */
  active: boolean
  history: () => MessageWindow | undefined
}

/** `open` never changes; without an entry it closes the preview. `preview` is the view to place in the page. */
export function useConversationFilePreview({ kind, id, owner, active, history }: PreviewContext) {
  const scope = `${owner}:${kind}:${id}`
  const [opened, setOpened] = useState<{ scope: string; file: CollaborationFileEntry; source?: GallerySource }>()
  // Done while rendering, so that React renders again before a file of the previous conversation
  // reaches the screen. Clearing `opened` makes the condition false, which ends the repetition.
  if (opened && (opened.scope !== scope || !active)) setOpened(undefined)
  useEffect(() => onWindowEvent('vrd:account-changed', () => setOpened(undefined)), [])

  const open = useStableCallback((file?: CollaborationFileEntry, given?: GallerySource) => {
    if (!file || !active) return setOpened(undefined)
    // A source given by the caller takes precedence over the conversation's own history, but is
    // ignored for a file that is not an image.
    const source = isImageEntry(file)
      ? (given ?? conversationImageSource({ kind, id }, scope, file, history()))
      : undefined
    setOpened({ scope, file, source })
  })

  const preview = opened && (
    <ConversationGalleryPreview
      key={`${scope} ${opened.source?.scope} ${imageEntryKey(opened.file)}`}
      conversation={{ kind, id }}
      file={opened.file}
      source={opened.source}
      recalledIds={new Set(history()?.tombstones.keys())}
      latestSequence={history()?.items.at(-1)?.sequence_no ?? 0}
      onClose={() => setOpened(undefined)}
    />
  )
  return { open, preview }
}

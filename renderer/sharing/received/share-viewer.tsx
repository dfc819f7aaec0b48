/*
 * Shows a received share in a dialog and lets the user step into the records nested in it. The
 * viewer keeps the path of record indexes, and each level on that path is mounted with a
 * ShareContentStore of its own. The level shows loading, failure or content from that store, and
 * the content is put together from the overview, literature, conversations and files. Opening a
 * record or going back only changes the path, which replaces the level.
 */
import { useEffect, useState } from 'react'
import { hasFileTree } from '../../../common/sharing/index.ts'
import { onWindowEvent, type ShareViewerProps, useAttempt, useOwnedStore, useStore } from '../../base/index.ts'
import { Button, Dialog, DialogContent, IconButton, InlineError, Notice, RetryNotice } from '../../ui/index.ts'
import { DialogBar } from '../parts/dialog-bar.tsx'
import { formatExactBytes } from '../parts/formats.ts'
import { ShareContentStore } from './share-content-store.ts'
import { SharedLiterature, ShareOverview } from './share-overview.tsx'
import { ShareSaveCopyControl } from './share-save-copy-control.tsx'
import { type SharedContentProps, SharedConversations } from './shared-conversations.tsx'
import { SharedFilesView } from './shared-files-view.tsx'
import './viewer.css'

/**
 * Counted in steps below the top. With five indexes in the path, no handler for opening records is
 * passed on, and the record buttons are disabled.
 */
const maxDepth = 5

export function ShareViewer(props: ShareViewerProps) {
  const { onClose } = props
  // An empty path is the top level, and [2, 0] is record 0 inside record 2. The joined path is the
  // key of the level, so each step unmounts the old level and mounts one that loads afresh.
  const [indexes, setIndexes] = useState<number[]>([])
  // What is shown was read for the account that was current, so a change of account closes the
  // viewer.
  useEffect(() => onWindowEvent('vrd:account-changed', onClose), [onClose])
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="vrd-share-viewer" aria-label="分享内容" showCloseButton={false}>
        <Level key={indexes.join('_')} {...props} indexes={indexes} onIndexes={setIndexes} />
      </DialogContent>
    </Dialog>
  )
}

interface LevelProps extends ShareViewerProps {
  /** Those of the records that lead here. None at the top. */
  indexes: number[]
  /**
   * Takes the whole new path, not one step. Going back from [2, 0] passes [2].
   */
  onIndexes: (indexes: number[]) => void
}

function Level({ deliveryId, canRevoke, indexes, onIndexes, onClose }: LevelProps) {
  const isNested = indexes.length > 0
  // The nested path is left out at the top, not sent as an empty string. For [2, 0] it is "2_0".
  const share = useOwnedStore(
    () => new ShareContentStore({ deliveryId, ...(isNested && { nestedPath: indexes.join('_') }) }),
  )
  const { content, failure } = useStore(share)
  const openRecord = indexes.length < maxDepth ? (index: number) => onIndexes([...indexes, index]) : undefined
  return (
    <>
      <DialogBar
        // Whatever had the focus goes with the content, and with the button that retries.
        key={String(Boolean(failure))}
        focusesClose
        title="分享详情"
        closeLabel="关闭分享内容"
        leading={
          isNested && <IconButton icon="ArrowLeft" label="返回上一层" onClick={() => onIndexes(indexes.slice(0, -1))} />
        }
        onClose={onClose}
      />
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it. */}
      <div className="vrd-share-viewer-body" tabIndex={0}>
        {content && canRevoke && !isNested && <ShareRevokeControl share={share} />}
        {!content && !failure && <small role="status">正在读取分享…</small>}
        {failure?.retry && <RetryNotice onRetry={() => share.load()}>{failure.message}</RetryNotice>}
        {failure?.retry === false && <Notice role="alert">{failure.message}</Notice>}
        {content && <Content place={share.place} content={content} onOpenRecord={openRecord} />}
      </div>
    </>
  )
}

/**
 * A revocation names only the delivery, never a nested path, so the control is shown at the top
 * level alone. Once it succeeds the store drops its content, and this control goes with it.
 */
function ShareRevokeControl({ share }: { share: ShareContentStore }) {
  const { pending, error, attempt } = useAttempt('撤销结果未确认，请重试核对。')
  return (
    <div className="vrd-share-action">
      <Button
        size="sm"
        title="撤销此分享的在线访问，不删除已保存的副本"
        disabled={pending}
        onClick={() => attempt(() => share.revoke())}
      >
        {pending ? '正在撤销' : '撤销分享'}
      </Button>
      {error && <InlineError>{error}</InlineError>}
    </div>
  )
}

function Content(props: SharedContentProps) {
  const { place, content } = props
  // Entries and literatures may be absent and then count as empty lists, so the checks below need
  // no further guard.
  const { source_kind: kind, entries = [], literatures = [], files } = content
  // In these kinds the messages show their own files, and a list at the end would repeat them.
  // Kinds with a file tree are left out of that list too.
  const showsFilesInMessages = kind === 'vrd_agent_record' || kind === 'vrd_direct_record'
  return (
    <>
      <ShareOverview content={content} />
      {content.allow_save_copy && <ShareSaveCopyControl place={place} title={content.title} />}
      {literatures.map(literature => (
        <SharedLiterature key={literature.id} literature={literature} />
      ))}
      <SharedConversations {...props} />
      {entries.length > 0 && (
        <section>
          <SharedFilesView place={place} content={content} entries={entries} />
        </section>
      )}
      {files.length > 0 && !hasFileTree(kind) && !showsFilesInMessages && (
        <section>
          <h4>附件</h4>
          {files.map(file => (
            <p key={file.artifact_id}>{`${file.file_name} · ${formatExactBytes(file.size_bytes)}`}</p>
          ))}
        </section>
      )}
    </>
  )
}

/*
 * Shows the files of a share as a tree, with a preview below it and a download button where the
 * share allows one. The entries give the tree its shape, while sizes and artifact ids come from
 * the content's file list. Clicks go to a SharedFilesStore that belongs to this view, and its
 * state decides what is disabled and which status, error or preview appears.
 */
import type { PreviewFile } from '../../../common/files/index.ts'
import type { ReceivedEntry, ReceivedShareContent } from '../../../common/sharing/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { FilePreviewHost } from '../../previews/index.ts'
import { CloseButton, IconButton, InlineError } from '../../ui/index.ts'
import type { TreeItem } from '../parts/file-tree.ts'
import { ShareFileTree } from '../parts/share-file-tree.tsx'
import type { SharePlace } from './read-share.ts'
import { SharedFilesStore } from './shared-files-store.ts'

interface SharedFilesViewProps {
  place: SharePlace
  content: ReceivedShareContent
  entries: readonly ReceivedEntry[]
}

export function SharedFilesView({ place, content, entries }: SharedFilesViewProps) {
  const files = useOwnedStore(() => new SharedFilesStore(place))
  const { preview, busy, saved, error } = useStore(files)

  // Goes from path to entry and from there, by artifact id, to the file. The result is undefined
  // for an entry that is no file, and for one whose artifact is not in the content. If two entries
  // share a path, the first one wins.
  function fileAt({ path }: { path: string }) {
    const entry = entries.find(each => each.path === path)
    return entry?.kind === 'file' ? content.files.find(file => file.artifact_id === entry.artifact_id) : undefined
  }

  // The action is also the name of the store's method. The promise can be left alone, because the
  // store catches a failed request and puts its text into the state.
  function act(action: 'preview' | 'download', node: TreeItem) {
    const file = fileAt(node)
    if (file) void files[action](file.artifact_id)
  }

  // Anything but a file gets no button. It is disabled while busy, since the store would ignore
  // the click.
  const downloadButton = (node: TreeItem) =>
    node.kind === 'file' && (
      <IconButton
        icon="Download"
        iconSize={14}
        label={`下载：${node.path}`}
        title="下载"
        disabled={busy}
        onClick={() => act('download', node)}
      />
    )

  return (
    <div className="vrd-shared-files">
      <ShareFileTree
        items={entries.map(entry => ({ ...entry, size: fileAt(entry)?.size_bytes }))}
        disabled={busy}
        actions={content.allow_download ? downloadButton : undefined}
        onOpen={node => act('preview', node)}
      />
      {(busy || saved) && <small role="status">{busy ? '正在读取文件…' : '已保存'}</small>}
      {error && <InlineError ref={bringIntoView}>{error}</InlineError>}
      {preview && <Preview key={preview.path} file={preview} onClose={() => files.closePreview()} />}
    </div>
  )
}

/** Below a long tree it would appear unseen. */
function bringIntoView(element: HTMLElement | null): void {
  // React passes null when the element goes away. With "nearest" the page does not move if the
  // element is already in full view.
  element?.scrollIntoView({ block: 'nearest' })
}

/**
 * The caller keys this by the file's path, so another file mounts a new section, which scrolls
 * into view and focuses its close button again.
 */
function Preview({ file, onClose }: { file: PreviewFile; onClose: () => void }) {
  return (
    <section ref={bringIntoView} className="vrd-shared-preview" aria-label="分享文件预览">
      <header className="vrd-bar">
        <b className="vrd-share-tree-name">{file.name}</b>
        <CloseButton autoFocus label="关闭文件预览" title="关闭预览" onClick={onClose} />
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it. */}
      <div tabIndex={0}>
        <FilePreviewHost file={file} />
      </div>
    </section>
  )
}

/*
 * Draws one open tab: a toolbar, notices about the tab, then its content. The content is the first
 * match among a question about a large file, the source editor, a project's HTML page and the
 * general preview. For some kinds the toolbar holds an empty slot element that the preview lower
 * down is given, so the element is kept in state here, where both can reach it. User actions go
 * straight to the workbench store, and no part of the file is copied into local state.
 */
import { useCallback, useState } from 'react'
import { resolveMessageFileLink } from '../../../common/links/index.ts'
import { DocumentToolbar, ErrorReportNotice, FileEditor } from '../../base/index.ts'
import { EmbeddedWebPreview, FilePreviewHost, type FollowPicture } from '../../previews/index.ts'
import { Button, EmptyState, type OpenWebLink } from '../../ui/index.ts'
import { EditControls, EditNotices } from '../editing/edit-controls.tsx'
import type { FileWorkbenchStore } from '../file-workbench-store.ts'
import { isProjectPage, type OpenFileTab } from './open-tab.ts'

interface DocumentViewProps {
  files: FileWorkbenchStore
  tab: OpenFileTab
  root: string
  visible: boolean
  onWebLink: OpenWebLink
}

export function DocumentView(props: DocumentViewProps) {
  const { files, tab } = props
  // State instead of a ref: the element exists only once the toolbar is mounted, and setting it
  // renders again so that the preview receives it.
  const [toolbarSlot, setToolbarSlot] = useState<HTMLElement | null>(null)
  const slotClass = tab.kind === 'sequence' ? 'vrd-sequence-toolbar-slot' : 'vrd-image-toolbar-slot'

  return (
    <>
      <DocumentToolbar>
        {['image', 'pdf', 'sequence'].includes(tab.kind) && <div ref={setToolbarSlot} className={slotClass} />}
        {!tab.attachment && (
          <Button variant="ghost" onClick={() => files.commands.handToSystem('external', tab.path)}>
            默认应用打开
          </Button>
        )}
        <EditControls files={files} tab={tab} />
      </DocumentToolbar>
      {tab.notice && (
        <ErrorReportNotice flush noticeKey={tab.path}>
          {tab.notice}
        </ErrorReportNotice>
      )}
      <EditNotices files={files} tab={tab} />
      <DocumentContent {...props} toolbarSlot={toolbarSlot} />
    </>
  )
}

function DocumentContent(props: DocumentViewProps & { toolbarSlot: HTMLElement | null }) {
  const { files, tab, root } = props
  // Keeps its identity until the workbench, the path or the root changes, so an unrelated render
  // hands the preview the same function. A link that resolves to no path gets an empty function,
  // so the caller can stop following in either case.
  const followPicture = useCallback<FollowPicture>(
    (link, show) => {
      const path = resolveMessageFileLink(link, tab.path, root)
      return path ? files.pictures.follow(path, show) : () => {}
    },
    [files, tab.path, root],
  )
  // Comes before the mode is looked at, so a tab in edit mode has to ask too.
  if (tab.requiresLargeFileConfirmation) return <LargeFileConfirmation files={files} tab={tab} />
  // An HTML page that can't be edited still shows its source, read only. Other files that can't be
  // edited fall through to the preview.
  if (tab.mode === 'edit' && (tab.editable || isProjectPage(tab))) {
    return <FileEditor file={tab} readOnly={!tab.editable} onEdit={buffer => files.editing.edit(tab.path, buffer)} />
  }
  // A hidden page renders nothing, which unmounts its embedded preview. The other branches don't
  // look at `visible`.
  if (isProjectPage(tab)) return props.visible && <ProjectPage files={files} tab={tab} />
  return (
    <div className="vrd-rendered-file">
      <FilePreviewHost
        file={{ ...tab, text: tab.buffer }}
        imageToolbar={props.toolbarSlot}
        onFile={link => files.documents.followPreviewLink(link, root)}
        onWebLink={props.onWebLink}
        followPicture={tab.attachment ? undefined : followPicture}
      />
    </div>
  )
}

function ProjectPage({ files: { access, documents }, tab }: Pick<DocumentViewProps, 'files' | 'tab'>) {
  const { path, diskStamp } = tab
  return (
    <EmbeddedWebPreview
      target={{ kind: 'localHtml', projectId: access.projectId, path, confirmedLargeFileStamp: diskStamp }}
      onFile={linked => documents.openFile(linked, { fixed: true })}
    />
  )
}

function LargeFileConfirmation({ files, tab }: Pick<DocumentViewProps, 'files' | 'tab'>) {
  // A missing size counts as 0 and shows as 0.0 MiB, while 31457280 bytes show as 31457280 /
  // 1048576 = 30.0 MiB.
  const { path, name, size = 0, fixed, diskStamp } = tab
  return (
    <EmptyState
      className="vrd-large-file-confirmation"
      aria-label="打开大文件确认"
      icon="File"
      heading="确定要打开此文件吗？"
    >
      <p>
        {name} · {(size / 2 ** 20).toFixed(1)} MiB
      </p>
      <p>文件超过 20 MiB，打开可能需要较长时间并占用更多内存。</p>
      <footer>
        <Button onClick={() => files.editing.closeTab(path)}>取消</Button>
        <Button variant="primary" onClick={() => files.documents.openFile(path, { fixed, stamp: diskStamp })}>
          确定打开
        </Button>
      </footer>
    </EmptyState>
  )
}

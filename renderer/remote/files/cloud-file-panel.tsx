/*
 * Lays out a project's file tree beside the documents opened from it, and connects their store to
 * the cloud session. The session supplies the target, the saving and the file to open; the files
 * store reports its active path back to it. Links and pictures inside a document are resolved
 * against that document's path and the project root before the store is asked for them. Whether
 * the document area shows is derived from the store's state and reported to the parent.
 */
import { useCallback, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { resolveMessageFileLink } from '../../../common/links/index.ts'
import {
  ErrorReportNotice,
  ExplorerActions,
  ExplorerTopBar,
  explorerWidths,
  fileWorkspaceClasses,
  fitExplorer,
  minDocumentWidth,
  OpenFileTabs,
  ResizablePanel,
  useMeasuredWidth,
  useOwnedStore,
  useStore,
  useStoredNumber,
} from '../../base/index.ts'
import type { FollowPicture } from '../../previews/index.ts'
import { classNames, EmptyState, IconButton } from '../../ui/index.ts'
import type { CloudSessionStore } from '../session/cloud-session-store.ts'
import { CloudDocumentView } from './cloud-document-view.tsx'
import { CloudFileTree } from './cloud-file-tree.tsx'
import { CloudFilesStore, isDirty, selectActiveDocument } from './cloud-files-store.ts'
import { guardEdits } from './guard-edits.ts'

export interface FilesTabProps {
  view: CloudSessionStore
  /** The project's. */
  name: string
  /** The file that the session's tab was left on. */
  fileName: string
}

interface CloudFilePanelProps extends FilesTabProps {
  visible: boolean
  onPreviewChange: (documentShown: boolean) => void
}

const initialExplorerPx = 210

/** Another computer or project needs another `key`. */
export function CloudFilePanel({ view, name, fileName, visible, onPreviewChange }: CloudFilePanelProps) {
  const files = useCloudFiles(view, fileName, visible)
  const container = useRef<HTMLDivElement>(null)
  const { min, max } = explorerWidths
  // The initial width holds until one has been stored.
  const [preferredWidth = initialExplorerPx, storeWidth] = useStoredNumber('vrd.cloudDirectoryWidth', min, max)
  // A first file that is still loading, or that failed, has no document yet, so busyPath and error
  // open the area as well. A collapsed preview overrules all three; an error then appears below
  // the tree instead.
  const documentShown = useStore(
    files,
    ({ previewCollapsed, documents, busyPath, error }) =>
      !previewCollapsed && Boolean(documents.length > 0 || busyPath || error),
  )
  const containerWidth = useMeasuredWidth(container, 1000)
  // The stored preference is only an input here. The width and the collapsed state that are drawn
  // come from what fits into the container.
  const { collapsed, width } = fitExplorer({ containerWidth, documentShown, preferredWidth, prefersCollapsed: false })

  // A new callback from the parent must not count as a change to report.
  const reportPreview = useEffectEvent(onPreviewChange)
  // Runs before the browser paints, so the parent can adapt its layout before the change is seen.
  useLayoutEffect(() => reportPreview(documentShown), [documentShown])

  return (
    <div ref={container} className={fileWorkspaceClasses.workspace}>
      <aside
        className={classNames(fileWorkspaceClasses.explorer, collapsed && 'is-collapsed')}
        aria-label="文件目录"
        style={{ width }}
      >
        <ExplorerTopBar
          name={name}
          collapsed={collapsed}
          toggle={<CloseFilesButton view={view} />}
          actions={<ExplorerActions onRefresh={() => files.refresh()} onCollapse={() => files.collapseAll()} />}
        />
        <div className={fileWorkspaceClasses.content} hidden={collapsed}>
          <CloudFileTree files={files} shown={visible && !collapsed} />
          {!documentShown && <Failure files={files} />}
        </div>
      </aside>
      {documentShown && !collapsed && (
        <ResizablePanel
          label="调整文件目录宽度"
          min={min}
          max={max}
          value={width}
          minContent={minDocumentWidth}
          autoFit={false}
          onChange={storeWidth}
        />
      )}
      <section className={fileWorkspaceClasses.document} aria-label="文件内容" hidden={!documentShown}>
        <Documents view={view} files={files} visible={visible} />
        {documentShown && <Failure files={files} />}
      </section>
    </div>
  )
}

/**
 * Closing the files means going to the session's messages tab, and leaves the files store alone.
 */
export function CloseFilesButton({ view }: { view: CloudSessionStore }) {
  return <IconButton icon="PanelRightClose" label="收起文件区" onClick={() => view.changeTab({ tab: 'messages' })} />
}

function useCloudFiles(view: CloudSessionStore, fileName: string, visible: boolean): CloudFilesStore {
  const files = useOwnedStore(
    () =>
      new CloudFilesStore({
        revision: view.revision,
        // Asked for at each use, since a session's target can change while the panel stays: a new
        // session gets another id with its first message.
        target: () => view.state.open.target,
        save: document => view.saveFile(document),
        // Puts the active path into the session's tab state, apart from the list of open
        // documents, which stays in the files store.
        onActivePath: path => view.changeTab({ fileName: path }),
        confirm: question => window.confirm(question),
      }),
  )
  const requests = useStore(view, state => state.fileRequests)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new request opens the same file again.
  useEffect(() => {
    // An empty name means that the tab was left on no file.
    if (fileName) void files.open(fileName)
  }, [files, fileName, requests])
  const isReady = useStore(view, state => state.conditions.isReady)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a computer that was off is asked again once it runs.
  useEffect(() => {
    // The empty path is the project's root folder. It is loaded on first sight, not while the
    // panel is hidden, and a listing that is already there isn't fetched again.
    if (visible && !files.listings.of('')) void files.loadFolder('')
  }, [files, visible, isReady])
  useEffect(() => guardEdits(files), [files])
  return files
}

function Documents({ view, files, visible }: { view: CloudSessionStore; files: CloudFilesStore; visible: boolean }) {
  const state = useStore(files)
  // Stops saving and quoting, but not editing: changes go to the buffer in the files store and can
  // be saved once the lock is gone.
  const locked = useStore(view, ({ conditions: { busy, archived, isReady } }) => busy || archived || !isReady)
  const { documents, activePath, busyPath } = state
  const active = selectActiveDocument(state)

  // The project root is read from the snapshot when a link is followed, so a snapshot that arrives
  // later needs no new callback.
  const resolveLink = useCallback(
    (link: string) => resolveMessageFileLink(link, activePath, view.state.open.refresh.state.snapshot?.project_root),
    [view, activePath],
  )
  const followPicture = useCallback<FollowPicture>(
    (link, show) => {
      const path = resolveLink(link)
      // A link that leads to no project file gets an empty function, so the caller has one to call
      // in either case.
      return path ? files.showPicture(path, show) : () => {}
    },
    [files, resolveLink],
  )

  // Unlike a picture, a link that the user clicked must not fail silently.
  function followLink(link: string) {
    const path = resolveLink(link)
    if (path) void files.open(path)
    else files.showError('此文件不在当前项目目录内，请先切换到对应项目。')
  }

  return (
    <>
      <OpenFileTabs
        documents={documents.map(document => ({ path: document.path, name: document.name, dirty: isDirty(document) }))}
        active={activePath}
        onSelect={path => files.open(path)}
        onClose={path => files.close(path)}
        onCollapse={() => files.collapsePreview()}
      />
      {active ? (
        <CloudDocumentView
          key={activePath}
          files={files}
          visible={visible}
          locked={locked}
          document={active}
          busy={busyPath !== ''}
          onReference={path => view.referTo(path)}
          onFile={followLink}
          followPicture={followPicture}
          onWebLink={view.openWebLink}
        />
      ) : (
        <EmptyState icon="FolderOpen" heading="从项目目录树选择文件">
          <small>单击预览 · ⌘/Ctrl + S 保存</small>
        </EmptyState>
      )}
      {busyPath && (
        <p className="vrd-file-load-status" role="status">
          正在读取或保存 {busyPath}…
        </p>
      )}
    </>
  )
}

function Failure({ files }: { files: CloudFilesStore }) {
  // An empty text means no error, and dismissing sets it. With no document open or loading, this
  // also closes the document area, which only the error had kept open.
  const error = useStore(files, state => state.error)
  if (!error) return null
  return (
    <div className="vrd-file-failures">
      <ErrorReportNotice role="alert" noticeKey={error} onDismiss={() => files.showError('')}>
        {error}
      </ErrorReportNotice>
    </div>
  )
}

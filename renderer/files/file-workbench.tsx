/*
 * Lays out one project's file workbench: the explorer, the document area, and the menus and
 * dialogs around them. One store feeds them all. Its state and the measured width decide whether a
 * document is shown and how wide the explorer is, and both parts are drawn from that result.
 * Changes of the layout go back to the tree store, which renders the workbench anew.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { lastSegment } from '../../lib/pure/text/last-segment.ts'
import {
  explorerWidths,
  fileWorkspaceClasses,
  fitExplorer,
  minDocumentWidth,
  ResizablePanel,
  registerLeaveGuard,
  useMeasuredWidth,
  useOwnedStore,
  useStore,
} from '../base/index.ts'
import { type OpenWebLink, openMenuByKey } from '../ui/index.ts'
import { CloudSaveDialogs } from './cloud-save/cloud-save-dialogs.tsx'
import { FileMenus } from './commands/file-menus.tsx'
import { FileShareDialog } from './commands/file-share-dialog.tsx'
import { DocumentArea } from './documents/document-area.tsx'
import type { FileOpenRequest } from './documents/open-tab.ts'
import { EditDialogs } from './editing/edit-dialogs.tsx'
import { FileWorkbenchStore } from './file-workbench-store.ts'
import { Explorer } from './tree/explorer.tsx'
import { WorkbenchFailures } from './workbench-failures.tsx'
import './files.css'

interface FileWorkbenchProps {
  /** Another project needs another `key`. */
  project: { id: string; name: string; roots: readonly { path: string }[] }
  /**
   * Each new request object is opened, even if it names the same path as the last one.
   */
  openPath?: FileOpenRequest | null
  visible?: boolean
  /** The conversation stands beside it. */
  split?: boolean
  /** The document area shows only when there is something in it. */
  docked?: boolean
  /**
   * Takes the reference handler away from the file menus.
   */
  referenceDisabled?: boolean
  onWebLink: OpenWebLink
  onReferenceToAgent: (path: string) => void
  /** No control of the workbench offers it. */
  onAddToPlan?: (path: string) => void
  /**
   * Told once at mounting, and then whenever the document area appears or goes.
   */
  onPreviewChange?: (documentShown: boolean) => void
  /** With it the explorer's toggle closes the whole workbench. */
  onClose?: () => void
}

export function FileWorkbench(props: FileWorkbenchProps) {
  const { project, visible = true, split = false, docked = false, onClose } = props
  // A project without roots gives an empty string here, and the explorer then shows the project's
  // name.
  const root = project.roots[0]?.path ?? ''
  const files = useOwnedStore(
    () => new FileWorkbenchStore({ desktop: window.desktop, projectId: project.id, registerLeaveGuard }),
  )
  useOpenRequests(files, props.openPath)

  const container = useRef<HTMLDivElement>(null)
  const layout = useStore(files.tree, state => state.layout)
  // Undocked, the area is shown unless the user has collapsed it, even with no tab open. Docked,
  // it also needs a tab, a file that is loading, a failed opening or an Office prompt.
  const documentShown = useStore(
    files.documents,
    ({ previewCollapsed, tabs, phase, openError, officePrompt }) =>
      !previewCollapsed &&
      (!docked || tabs.length > 0 || phase === 'loading' || openError !== '' || Boolean(officePrompt)),
  )
  // Split and single views remember their folding apart. A docked workbench counts as single even
  // when `split` is set.
  const preference = split && !docked ? 'splitCollapsed' : 'singleCollapsed'
  // With `onClose` the stored folding is ignored: the toggle closes the workbench then, so nothing
  // in the explorer could unfold it again.
  const fit = fitExplorer({
    containerWidth: useMeasuredWidth(container, 1000),
    documentShown,
    prefersCollapsed: !onClose && layout[preference],
    preferredWidth: layout.width,
  })

  // An effect event sees the newest callback without being a dependency, so a parent that passes a
  // new function on each render isn't told again.
  const reportPreview = useEffectEvent((shown: boolean) => props.onPreviewChange?.(shown))
  useLayoutEffect(() => reportPreview(documentShown), [documentShown])

  function locate(path: string) {
    // The tree must be unfolded for the row to be seen. In a container that is too narrow it would
    // stay folded, so the stored preference is left alone.
    if (!fit.tooNarrow) files.tree.changeLayout({ [preference]: false })
    void files.tree.locateInTree(path)
  }

  // Shown in one place at a time: above the document if there is one, otherwise in the explorer.
  const failures = <WorkbenchFailures files={files} />
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears its rows and tabs.
    <div ref={container} className={fileWorkspaceClasses.workspace} onKeyDown={openMenuByKey}>
      <Explorer
        files={files}
        name={lastSegment(root) || project.name}
        root={root}
        fit={fit}
        visible={visible}
        onClose={onClose}
        onToggle={() => files.tree.changeLayout({ [preference]: !layout[preference] })}
      >
        {!documentShown && failures}
      </Explorer>
      {documentShown && !fit.collapsed && (
        <ResizablePanel
          label="调整文件目录宽度"
          value={fit.width}
          min={explorerWidths.min}
          max={explorerWidths.max}
          minContent={minDocumentWidth}
          autoFit={false}
          onChange={width => files.tree.changeLayout({ width })}
        />
      )}
      <DocumentArea
        files={files}
        root={root}
        hidden={!documentShown}
        visible={visible}
        explorerCollapsed={fit.collapsed}
        onWebLink={props.onWebLink}
      >
        {documentShown && failures}
      </DocumentArea>
      <FileMenus
        files={files}
        root={root}
        visible={visible}
        onLocate={locate}
        onReference={props.referenceDisabled ? undefined : props.onReferenceToAgent}
      />
      <FileShareDialog commands={files.commands} visible={visible} />
      <EditDialogs files={files} />
      <CloudSaveDialogs store={files.cloudSave} />
    </div>
  )
}

/**
 * Effects run in the order they are written, so a request that is there at mounting begins to open
 * before the last file is reopened.
 */
function useOpenRequests(files: FileWorkbenchStore, request: FileOpenRequest | null | undefined): void {
  useEffect(() => {
    if (request) void files.open(request)
  }, [files, request])
  // `void` keeps the promise from React, which would take a returned value for a cleanup function.
  useEffect(() => void files.documents.reopenLastFile(), [files])
}

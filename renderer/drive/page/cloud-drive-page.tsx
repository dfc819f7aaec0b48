/*
 * Renders the drive page: a folder tree beside a work area, with the context menu and the dialogs
 * next to the section. One page store, built for the account revision, is shared by these parts
 * and holds what is open. An inactive page is hidden but goes on rendering, and the store is told
 * through setActive. Files dragged over the section are claimed from the window and uploaded on
 * drop if the page takes them.
 */
import { type DragEvent, useEffect, useRef } from 'react'
import { ResizablePanel, useGuardedNavigate, useOwnedStore, useStore, useStoredNumber } from '../../base/index.ts'
import { IconButton } from '../../ui/index.ts'
import { DriveDialogs } from '../dialogs/drive-dialogs.tsx'
import { ListingPanel } from '../listing/listing-panel.tsx'
import { DriveApi } from '../nodes/drive-api.ts'
import { scopeNames } from '../nodes/drive-path.ts'
import { DrivePreviewPanel } from '../previews/drive-preview-panel.tsx'
import { PreviewTabStrip } from '../previews/preview-tab-strip.tsx'
import { selectActiveTab } from '../previews/preview-tabs-store.ts'
import { useCloseActiveTab } from '../previews/use-close-active-tab.ts'
import { DriveSidebar, sidebarId } from '../tree/drive-sidebar.tsx'
import { useScrollMemory } from '../view/use-scroll-memory.ts'
import { ContextMenu, openContextMenuByKey } from './context-menu.tsx'
import { DrivePageStore } from './drive-page-store.ts'
import { usePageStatus } from './use-page-status.ts'
import './drive.css'

/**
 * Used for the stored width and, spread into the panel's props, for resizing, so that both keep to
 * the same bounds.
 */
const sidebarWidths = { min: 148, max: 360 }

interface CloudDrivePageProps {
  /** Another revision needs another page. */
  accountRevision: number
  /** False while another page is shown. */
  active: boolean
}

export function CloudDrivePage({ accountRevision, active }: CloudDrivePageProps) {
  const navigate = useGuardedNavigate()
  const page = useOwnedStore(
    () =>
      new DrivePageStore({ accountRevision, api: new DriveApi(accountRevision), desktop: window.desktop, navigate }),
  )
  const { menu, sidebarUnfolded } = useStore(page)
  const { scope, recycled, writeBlocked } = usePageStatus(page)
  const [sidebarWidth, setSidebarWidth] = useStoredNumber('vrd.cloudTreeWidth', sidebarWidths.min, sidebarWidths.max)
  const region = useRef<HTMLElement>(null)
  // Both drag handlers read this flag, so the cursor shown during a drag agrees with what the drop
  // does.
  const takesFiles = !writeBlocked && !recycled

  // Becoming inactive closes the menu and the dialog; becoming active follows a waiting plan jump.
  useEffect(() => page.setActive(active), [page, active])
  useScrollMemory(page, region, active)

  function onDragOver(event: DragEvent) {
    if (claimFiles(event)) event.dataTransfer.dropEffect = takesFiles ? 'copy' : 'none'
  }

  function onDrop(event: DragEvent) {
    // The claim stands first because a refused drop must be kept from the browser and the window
    // too. The files are copied at once, as the browser empties the drag data when the event is
    // over.
    if (claimFiles(event) && takesFiles) void page.commands.uploadDropped([...event.dataTransfer.files])
  }

  return (
    <>
      <section
        ref={region}
        className="vrd-drive"
        aria-label={scopeNames[scope]}
        hidden={!active}
        onKeyDown={openContextMenuByKey}
        onDragOver={onDragOver}
        onDrop={onDrop}
      >
        <IconButton
          className="vrd-narrow vrd-drive-fold"
          icon="PanelLeft"
          label={`文件目录 ${sidebarUnfolded ? '收起' : '展开'}`}
          aria-controls={sidebarId}
          aria-expanded={sidebarUnfolded}
          onClick={() => page.toggleSidebar()}
        />
        <div className="vrd-split" data-narrow={sidebarUnfolded ? 'side' : 'main'}>
          <DriveSidebar page={page} width={sidebarWidth} />
          <ResizablePanel
            {...sidebarWidths}
            label="调整文件目录宽度"
            minContent={360}
            value={sidebarWidth}
            onChange={setSidebarWidth}
          />
          <WorkArea page={page} />
        </div>
      </section>
      {menu && <ContextMenu key={`${menu.x} ${menu.y}`} page={page} menu={menu} />}
      <DriveDialogs page={page} />
    </>
  )
}

function WorkArea({ page }: { page: DrivePageStore }) {
  // An open tab only hides the listing, which stays mounted. The preview is keyed by its node, so
  // another tab gets a fresh panel.
  const tab = useStore(page.previews, selectActiveTab)
  const closeActiveTab = useCloseActiveTab(page)
  return (
    <div className="vrd-pane">
      <PreviewTabStrip previews={page.previews} />
      <ListingPanel page={page} hidden={tab !== undefined} />
      {tab && <DrivePreviewPanel key={tab.node.id} page={page} tab={tab} onClose={closeActiveTab} />}
    </div>
  )
}

/** A drag with files is this page's, also where it can't take them. Any other is left to the window. */
function claimFiles(event: DragEvent): boolean {
  // During a drag the browser tells the types but not yet the files, so this test works for
  // dragover as well as for drop.
  if (!event.dataTransfer.types.includes('Files')) return false
  // Without this on dragover, the browser wouldn't let the files be dropped here.
  event.preventDefault()
  event.stopPropagation()
  return true
}

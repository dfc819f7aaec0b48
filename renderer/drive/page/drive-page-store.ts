import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { DriveNode, DriveScope } from '../../../common/drive/index.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import {
  type CancelTimer,
  forgetPlanJump,
  type Navigate,
  onWindowEvent,
  readPlanJump,
  Store,
} from '../../base/index.ts'
import { ListingStore, selectPath } from '../listing/listing-store.ts'
import type { DriveApi } from '../nodes/drive-api.ts'
import type { DrivePath } from '../nodes/drive-path.ts'
import { PreviewTabsStore } from '../previews/preview-tabs-store.ts'
import { ViewMemory } from '../view/view-memory.ts'
import { NodeCommands } from './node-commands.ts'
import { OperationRunner } from './operation-runner.ts'

const changeDelayMs = 120
const transferDelayMs = 1500

export interface DriveContextMenu {
  x: number
  y: number
  /** None on a folder's background. */
  node?: DriveNode
  /** For a folder, it ends with the folder itself. */
  path: DrivePath
}

export type DriveDialog =
  /** Without a node it makes a folder. */
  | { kind: 'name'; node?: DriveNode }
  | { kind: 'move'; nodes: readonly DriveNode[] }
  | { kind: 'permissions' | 'share'; node: DriveNode }

interface DrivePageState {
  active: boolean
  /** In a narrow window the sidebar takes the listing's place. */
  sidebarUnfolded: boolean
  menu?: DriveContextMenu
  dialog?: DriveDialog
  transfers?: { taskId?: string }
}

export interface DrivePageDependencies {
  accountRevision: number
  api: DriveApi
  desktop: DesktopApi
  navigate: Navigate
}

/** Joins the page's stores, keeps them current, and knows which menu or dialog is open. */
export class DrivePageStore extends Store<DrivePageState> {
  readonly notices = new Emitter<{ refresh: []; previewOpening: [] }>()
  readonly operations = new OperationRunner()
  readonly api: DriveApi
  readonly memory: ViewMemory
  readonly listing: ListingStore
  readonly previews: PreviewTabsStore
  readonly commands: NodeCommands
  private cancelChangeRefresh?: CancelTimer
  private awaitsTransferRefresh = false

  constructor(private readonly dependencies: DrivePageDependencies) {
    super({ active: true, sidebarUnfolded: false })
    const { accountRevision, api, desktop } = dependencies
    this.api = api
    this.memory = new ViewMemory(accountRevision)
    const restored = this.memory.view
    this.listing = new ListingStore({ api, operations: this.operations, restored })
    this.previews = new PreviewTabsStore({
      api,
      desktop,
      restored,
      isSharedScope: () => this.listing.state.scope === 'shared',
      isPageActive: () => this.state.active,
      onActivated: nodeId => this.listing.select(nodeId),
    })
    this.commands = new NodeCommands({ ...dependencies, page: this })
  }

  protected override onStart(): void {
    this.endWithView(
      this.listing.subscribe(() => this.previews.openPendingAmong(this.listing.state.items)),
      this.listing.subscribe(() => this.rememberView()),
      this.previews.subscribe(() => this.rememberView()),
      onWindowEvent('vrd:business-changes', ({ domain }) => domain === 'drive' && this.refreshAfterChanges()),
      this.dependencies.desktop.onCloudTransfersChanged(() => this.refreshForTransfers()),
      this.operations.start(),
      this.listing.start(),
      this.previews.start(),
    )
  }

  setActive(active: boolean): void {
    this.set({ active })
    if (active) {
      void this.followPlanJump()
      return
    }
    this.showMenu(undefined)
    this.showDialog(undefined)
  }

  /** Reads the listing, the usage and every open level of the tree again. */
  refresh({ unasked = false } = {}): Promise<void> {
    this.notices.emit('refresh')
    return this.listing.reload({ unasked })
  }

  navigate(path: DrivePath, { recycled = false, selectedFile = null as string | null } = {}): void {
    this.leavePlace()
    this.set({ sidebarUnfolded: false })
    this.listing.navigate(path, recycled, selectedFile)
  }

  /** For nodes that have gone from their place. Whoever looks into one of them ends up where it was. */
  followRemoval(nodeIds: readonly string[]): void {
    this.listing.deselect(nodeIds)
    const path = selectPath(this.listing.state)
    const depth = path.findIndex(({ id }) => nodeIds.includes(id))
    if (depth >= 0) this.navigate(path.slice(0, depth))
    void this.refresh()
  }

  /** The way to a folder and the tab of a file show the name that they were opened by. */
  followRename(nodeId: string, name: string): void {
    this.listing.renameFolder(nodeId, name)
    this.previews.renameFile(nodeId, name)
  }

  changeScope(scope: DriveScope): void {
    if (scope === this.listing.state.scope) return
    this.leavePlace()
    this.listing.changeScope(scope)
  }

  preview(node: DriveNode): void {
    this.notices.emit('previewOpening')
    this.set({ sidebarUnfolded: false })
    this.previews.open(node)
  }

  toggleSidebar(): void {
    this.set({ sidebarUnfolded: !this.state.sidebarUnfolded })
  }

  showMenu(menu: DriveContextMenu | undefined): void {
    this.set({ menu })
  }

  showDialog(dialog: DriveDialog | undefined): void {
    // These two show the page's error text. It must neither greet them nor outlast them.
    const showsError = (it: DriveDialog | undefined) => it?.kind === 'move' || it?.kind === 'name'
    if (showsError(this.state.dialog) || showsError(dialog)) this.operations.showError('')
    this.set({ dialog })
  }

  showTransfers(transfers: DrivePageState['transfers']): void {
    this.set({ transfers })
  }

  private leavePlace(): void {
    this.showMenu(undefined)
    if (this.state.dialog?.kind === 'name') this.showDialog(undefined)
    this.previews.leave()
  }

  private rememberView(): void {
    const { scope, recycled, selectedFile } = this.listing.state
    const { tabs, activeId, pendingId } = this.previews.state
    const previews = { previewNodeId: activeId ?? pendingId ?? null, previewTabs: tabs.map(({ node }) => node) }
    this.memory.remember({ scope, path: selectPath(this.listing.state), recycled, selectedFile, ...previews })
  }

  private refreshAfterChanges(): void {
    this.cancelChangeRefresh?.()
    this.cancelChangeRefresh = this.timers.after(changeDelayMs, () => this.refresh({ unasked: true }))
  }

  /** A transfer reports all the time, so waiting for a pause would show nothing until its end. */
  private refreshForTransfers(): void {
    if (this.awaitsTransferRefresh) return
    this.awaitsTransferRefresh = true
    this.timers.after(transferDelayMs, () => {
      this.awaitsTransferRefresh = false
      if (this.state.active) void this.refresh({ unasked: true })
    })
  }

  private async followPlanJump(): Promise<void> {
    const { kind, cloudNodeId, ref } = readPlanJump()
    if (kind !== 'cloud-file') return
    forgetPlanJump()
    const nodeId = cloudNodeId || ref
    if (typeof nodeId !== 'string') return
    this.previews.dropPending()
    // A plan may name a file that is long gone. The listing is shown then.
    const node = await this.api.node(nodeId, this.signal).catch(() => undefined)
    if (node?.kind === 'file') this.preview(node)
  }
}

/*
 * Holds the open preview tabs, reads their content through the desktop and, among shared files,
 * watches whether the active one may still be seen. Opening or closing ends in `activate`, which
 * sets the state, tells the page and loads the tab if it has no content. Results come back through
 * `show`, which replaces a tab's content as a whole. A subscription to the store's own state
 * starts and stops the watch, so no method has to do that itself.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { DriveNode } from '../../../common/drive/index.ts'
import type { PreviewFile } from '../../../common/files/index.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { askDesktop, type CancelTimer, LatestRun, refusalCode, Store } from '../../base/index.ts'
import type { DriveApi } from '../nodes/drive-api.ts'
import type { DriveView } from '../view/drive-view.ts'

const watchIntervalMs = 15_000
const previewFailed = '云盘文件预览失败。'
const accessLost = '当前文件已不可访问。'

/**
 * Apart from its node, a tab holds at most one thing: content, a read under way or an error. With
 * none of them it is waiting to be activated.
 */
export interface DrivePreviewTab {
  node: DriveNode
  file?: PreviewFile
  loading: boolean
  error: string
}

export interface PreviewTabsState {
  tabs: readonly DrivePreviewTab[]
  /** None while the listing shows. */
  activeId?: string
  /** A remembered preview that has no tab. It opens once its row is there. */
  pendingId?: string
}

interface PreviewTabsDependencies {
  api: Pick<DriveApi, 'node'>
  desktop: Pick<DesktopApi, 'cloudPreview'>
  restored: Pick<DriveView, 'previewTabs' | 'previewNodeId'>
  /** Among shared files, somebody else can take the right to see one away. */
  isSharedScope: () => boolean
  isPageActive: () => boolean
  onActivated: (nodeId: string) => void
}

export const selectActiveTab = ({ tabs, activeId }: PreviewTabsState) => tabs.find(tab => tab.node.id === activeId)

/** The files that are open beside the listing. A tab keeps its content until it is closed, or opened as a newer version. */
export class PreviewTabsStore extends Store<PreviewTabsState> {
  /**
   * One run for each file, so a new read replaces the older one of the same file and leaves those
   * of other tabs alone.
   */
  private readonly loads = new Map<string, LatestRun>()
  private readonly checks = new LatestRun(this.signal)
  /** `failed`: the last check has taken the content away. */
  private watch?: { node: DriveNode; stop: CancelTimer; failed?: boolean }

  constructor(private readonly dependencies: PreviewTabsDependencies) {
    const { previewTabs, previewNodeId } = dependencies.restored
    const id = previewNodeId ?? undefined
    const hasTab = previewTabs.some(node => node.id === id)
    // Exactly one of the two ids is given. A remembered "e" becomes active if "e" is among the
    // tabs, and is pending otherwise; with nothing remembered both stay undefined.
    super({ tabs: previewTabs.map(emptyTab), ...(hasTab ? { activeId: id } : { pendingId: id }) })
  }

  protected override onStart(): void {
    // Subscribing comes first because the load changes the state, and that change is what starts
    // the watch on a restored tab.
    this.endWithView(this.subscribe(() => this.watchActiveNode()))
    this.loadActiveTab()
  }

  open(node: DriveNode): void {
    const { tabs } = this.state
    const known = tabs.find(tab => tab.node.id === node.id)
    // A new version may have been saved since, and the tab still holds the old one.
    const isCurrent = known?.node.updated_at === node.updated_at
    // A newer version puts an empty tab in the same place, which makes `activate` read the file
    // again.
    if (!known) this.activate(node.id, [...tabs, emptyTab(node)])
    else this.activate(node.id, isCurrent ? tabs : tabs.map(tab => (tab === known ? emptyTab(node) : tab)))
  }

  close(nodeId: string): void {
    const { tabs, activeId } = this.state
    const index = tabs.findIndex(tab => tab.node.id === nodeId)
    // Taken from the list before the removal: the right neighbour, or the left one if the last tab
    // is closed.
    const neighbour = tabs[index + 1] ?? tabs[index - 1]
    const others = tabs.filter(tab => tab.node.id !== nodeId)
    // Answers find their tab by id, so a read left running could fill a tab opened later for the
    // same file.
    this.loads.get(nodeId)?.abort()
    this.loads.delete(nodeId)
    if (nodeId !== activeId) this.set({ tabs: others })
    else if (neighbour) this.activate(neighbour.node.id, others)
    else this.set({ tabs: others, activeId: undefined })
  }

  /** Back to the listing. The tabs stay. */
  leave(): void {
    // The pending id goes too, or a row that arrives later would open a preview over the listing.
    this.set({ activeId: undefined, pendingId: undefined })
  }

  dropPending(): void {
    this.set({ pendingId: undefined })
  }

  /**
   * The content stays, but the node is a new object, so a watched tab gets a new watch and an
   * immediate check.
   */
  renameFile(nodeId: string, name: string): void {
    const { tabs } = this.state
    this.set({ tabs: tabs.map(tab => (tab.node.id === nodeId ? { ...tab, node: { ...tab.node, name } } : tab)) })
  }

  openPendingAmong(rows: readonly DriveNode[]): void {
    const { pendingId } = this.state
    const node = pendingId && rows.find(({ id }) => id === pendingId)
    // If the row isn't among these, the id stays pending for the rows to come.
    if (node) this.open(node)
  }

  private activate(activeId: string, tabs: readonly DrivePreviewTab[]): void {
    // The state is set before the page is told, so `onActivated` already finds the new tab active.
    this.set({ tabs, activeId, pendingId: undefined })
    this.dependencies.onActivated(activeId)
    this.loadActiveTab()
  }

  private loadActiveTab(): void {
    const tab = selectActiveTab(this.state)
    // A failed tab has neither content nor a read under way, so activating it again tries once
    // more.
    if (tab && !tab.file && !tab.loading) void this.load(tab.node)
  }

  private async load(node: DriveNode): Promise<void> {
    const loads = this.loads.get(node.id) ?? new LatestRun(this.signal)
    this.loads.set(node.id, loads)
    // The node passed in replaces the tab's own, which records the access revision that later
    // checks compare with.
    this.show(node.id, { node, loading: true })
    await loads.run(
      () => askDesktop(() => this.dependencies.desktop.cloudPreview(node.id), previewFailed),
      result => this.show(node.id, result.ok ? { file: result.value } : { error: result.message || previewFailed }),
    )
  }

  private fail(node: DriveNode, error: string): void {
    // Without the abort, a read still under way could put the content back after access was lost.
    this.loads.get(node.id)?.abort()
    this.show(node.id, { error })
  }

  private show(nodeId: string, content: Partial<DrivePreviewTab>): void {
    const { tabs } = this.state
    // Starting from an empty tab drops what `content` doesn't name, so an error also removes the
    // file and ends the loading state.
    this.set({ tabs: tabs.map(tab => (tab.node.id === nodeId ? { ...emptyTab(tab.node), ...content } : tab)) })
  }

  private watchActiveNode(): void {
    const node = this.dependencies.isSharedScope() ? selectActiveTab(this.state)?.node : undefined
    // This runs at every change of state. Loading and failing keep the same node object, so they
    // don't restart the watch, and a check that fails can't set off another at once.
    if (node === this.watch?.node) return
    this.watch?.stop()
    this.checks.abort()
    this.watch = node && { node, stop: this.timers.every(watchIntervalMs, () => this.checkAccess(node)) }
    if (node) void this.checkAccess(node)
  }

  private async checkAccess(node: DriveNode): Promise<void> {
    const { api, isPageActive } = this.dependencies
    // The timer goes on while the page is hidden, but its rounds ask nothing.
    if (!isPageActive()) return
    try {
      await this.checks.run(
        signal => api.node(node.id, signal),
        current => {
          if (current.kind !== 'file' || current.effective_permission === 'no_access') this.fail(node, accessLost)
          else if (current.acl_revision !== node.acl_revision || this.watch?.failed) void this.load(current)
        },
      )
    } catch (error) {
      // The service doesn't tell a node that is withheld from one that is gone.
      const isWithheld = refusalCode(error) === 'CLOUD_NODE_NOT_FOUND'
      this.fail(node, isWithheld ? accessLost : failureText(error, '当前文件不可访问。'))
      // The access revision may be the same when the service answers again, so this mark is what
      // makes the next good check reload the content.
      if (this.watch) this.watch.failed = true
    }
  }
}

function emptyTab(node: DriveNode): DrivePreviewTab {
  return { node, loading: false, error: '' }
}

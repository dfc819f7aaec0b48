/*
 * Builds the stores behind one project's file workbench and runs them together. They share one
 * file access, and the later ones are handed the earlier ones, so a file opened in the documents
 * is selected in the tree and a save can refresh it. Once started, a timer compares the tree, the
 * open files and the text pictures with the disk, one after another.
 */
import type { DesktopApi } from '../../common/bridge/index.ts'
import { type Navigation, Store } from '../base/index.ts'
import { CloudSaveStore } from './cloud-save/cloud-save-store.ts'
import { CommandStore } from './commands/command-store.ts'
import { DocumentStore } from './documents/document-store.ts'
import type { FileOpenRequest } from './documents/open-tab.ts'
import { TextPictures } from './documents/text-pictures.ts'
import { checkOpenFiles } from './editing/check-open-files.ts'
import { EditRecovery } from './editing/edit-recovery.ts'
import { EditingStore } from './editing/editing-store.ts'
import { FileAccess } from './file-access.ts'
import { FileTreeStore } from './tree/file-tree-store.ts'

interface FileWorkbenchDependencies {
  desktop: DesktopApi
  projectId: string
  registerLeaveGuard: Navigation['registerLeaveGuard']
}

const refreshIntervalMs = 3000

/** Owns the stores of one project's workbench, and keeps them up with the disk. */
export class FileWorkbenchStore extends Store<object> {
  readonly access: FileAccess
  readonly tree: FileTreeStore
  readonly documents: DocumentStore
  readonly pictures: TextPictures
  readonly recovery: EditRecovery
  readonly editing: EditingStore
  readonly commands: CommandStore
  readonly cloudSave: CloudSaveStore
  /**
   * A round may outlast the three seconds between two ticks. Ticks that come meanwhile are
   * skipped, so rounds never overlap.
   */
  private refreshing = false
  /** Waits for the stored tree view, which would undo it. */
  private pathToLocate?: string

  constructor({ desktop, projectId, registerLeaveGuard }: FileWorkbenchDependencies) {
    super({})
    // The order matters: each store takes the ones above it as dependencies. `tree` comes before
    // `documents`, whose callback selects in it.
    const access = new FileAccess(desktop, projectId)
    const tree = new FileTreeStore(access)
    const documents = new DocumentStore({ access, onProjectFileOpened: path => tree.select(path) })
    this.access = access
    this.tree = tree
    this.documents = documents
    this.pictures = new TextPictures(access)
    this.recovery = new EditRecovery({ access, documents })
    this.editing = new EditingStore({ access, documents, tree, recovery: this.recovery, registerLeaveGuard })
    this.commands = new CommandStore({ access, tree, documents, recovery: this.recovery })
    this.cloudSave = new CloudSaveStore({ access, documents, tree, editing: this.editing, recovery: this.recovery })
  }

  protected override onStart(): void {
    // `pictures` isn't among them, as it is only asked to check in each refresh.
    const stores = [this.access, this.tree, this.documents, this.recovery, this.editing, this.commands, this.cloudSave]
    // The subscription retries a waiting path on each change of the tree, until the tree is ready.
    this.endWithView(
      ...stores.map(store => store.start()),
      this.tree.subscribe(() => this.locateWhenReady()),
    )
    this.timers.every(refreshIntervalMs, () => this.refresh())
  }

  /** What the host asks for is pinned, and shown in the tree. */
  async open({ path, attachment }: FileOpenRequest): Promise<void> {
    // An attachment isn't located in the tree, and it also drops an earlier path that is still
    // waiting.
    this.pathToLocate = attachment ? undefined : path
    this.locateWhenReady()
    await this.documents.openFile(path, { fixed: true, attachment })
  }

  dismissErrors(): void {
    for (const store of [this.documents, this.access, this.tree]) store.clearError()
  }

  private locateWhenReady(): void {
    const path = this.pathToLocate
    if (path === undefined || !this.tree.state.ready) return
    // Cleared before locating, so that later changes of the tree don't locate the same path again.
    this.pathToLocate = undefined
    void this.tree.locateInTree(path)
  }

  private async refresh(): Promise<void> {
    // Nothing is read for a hidden window, nor before the tree is ready.
    if (this.refreshing || document.hidden || !this.tree.state.ready) return
    this.refreshing = true
    await this.tree.refreshTree()
    await checkOpenFiles(this.access, this.documents)
    await this.pictures.check()
    this.refreshing = false
  }
}

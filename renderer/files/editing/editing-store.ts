import type { ProjectPreviewFile } from '../../../common/files/index.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { type Navigation, Store } from '../../base/index.ts'
import { type DocumentStore, selectActiveTab } from '../documents/document-store.ts'
import type { OpenFileTab } from '../documents/open-tab.ts'
import type { FileAccess } from '../file-access.ts'
import type { FileTreeStore } from '../tree/file-tree-store.ts'
import type { EditRecovery } from './edit-recovery.ts'

export type EditDialog =
  | { kind: 'close' | 'overwrite'; path: string }
  | { kind: 'reload'; path: string; file: ProjectPreviewFile }
  | { kind: 'compare'; text: string }
  | { kind: 'leave' }

interface EditingDependencies {
  access: FileAccess
  documents: DocumentStore
  tree: FileTreeStore
  recovery: EditRecovery
  registerLeaveGuard: Navigation['registerLeaveGuard']
}

/** Edits, their saving, and every question that stands between them and their loss. */
export class EditingStore extends Store<{ dialog: EditDialog | null }> {
  private readonly access: FileAccess
  private readonly documents: DocumentStore
  /** Each save names the version that the one before it made. */
  private readonly saves = new SerialQueue()
  private pendingLeave?: Deferred<boolean>

  constructor(private readonly dependencies: EditingDependencies) {
    super({ dialog: null })
    this.access = dependencies.access
    this.documents = dependencies.documents
  }

  protected override onStart(): void {
    const { signal } = this
    window.addEventListener('keydown', event => this.saveOnShortcut(event), { signal })
    window.addEventListener('beforeunload', event => this.refuseUnload(event), { signal })
    this.endWithView(
      this.dependencies.registerLeaveGuard(() => this.mayLeave()),
      () => this.pendingLeave?.resolve(false),
    )
  }

  edit(path: string, buffer: string): void {
    this.documents.changeTab(path, { buffer, dirty: true, fixed: true })
  }

  async switchMode({ path, sourceDeferred }: OpenFileTab, mode: OpenFileTab['mode']): Promise<void> {
    if (mode === 'edit' && sourceDeferred) {
      this.documents.replaceContent(path, await this.access.requestFileAction('read', { path, includeSource: true }))
    }
    this.documents.changeTab(path, { mode })
  }

  /** `version` stands in for the one that the edits started from. */
  async saveTab(path: string, version?: string): Promise<void> {
    await this.saves.run(async () => {
      const tab = this.documents.findTab(path)
      if (!tab) return
      const text = tab.buffer
      const saved = await this.access.requestFileAction('save', { path, text, version: version ?? tab.version })
      const dirty = this.documents.findTab(path)?.buffer !== text
      this.documents.changeTab(path, { ...saved, path, dirty, conflict: false })
    })
    // Whoever closes or leaves waits for the save alone: a folder on a drive that hangs is listed for half a minute.
    void this.dependencies.tree.refreshTree()
  }

  closeTab(path: string): void {
    if (this.documents.findTab(path)?.dirty) {
      this.documents.selectTab(path)
      this.set({ dialog: { kind: 'close', path } })
    } else {
      this.documents.removeTab(path)
    }
  }

  async finishClose(path: string, { save }: { save: boolean }): Promise<void> {
    const { dialog } = this.state
    if (save) await this.saveTab(path)
    // Whoever cancels during a slow save may have gone on typing.
    if (this.state.dialog !== dialog) return
    this.documents.removeTab(path)
    this.closeDialog()
  }

  async compare(path: string): Promise<void> {
    const { text } = await this.access.requestFileAction('read', { path })
    this.documents.changeTab(path, { text })
    this.set({ dialog: { kind: 'compare', text } })
  }

  async askToReload(path: string): Promise<void> {
    this.set({ dialog: { kind: 'reload', path, file: await this.access.requestFileAction('read', { path }) } })
  }

  reload(path: string, file: ProjectPreviewFile): void {
    this.documents.replaceContent(path, file)
    this.closeDialog()
  }

  askToOverwrite(path: string): void {
    this.set({ dialog: { kind: 'overwrite', path } })
  }

  async overwrite(path: string): Promise<void> {
    this.closeDialog()
    await this.saveTab(path, (await this.readOrCreate(path)).version)
  }

  async finishLeave({ save }: { save: boolean }): Promise<void> {
    const { pendingLeave } = this
    if (save) for (const { path } of this.documents.dirtyTabs) await this.saveTab(path)
    const { recovery } = this.dependencies
    await recovery.clear()
    if (this.pendingLeave !== pendingLeave) return recovery.storeSoon()
    for (const { path, text } of this.documents.dirtyTabs) {
      // Without a stamp the next check reads the file again, which may have changed under the edits.
      this.documents.changeTab(path, { buffer: text, dirty: false, conflict: false, diskStamp: '' })
    }
    pendingLeave?.resolve(true)
    this.closeDialog()
  }

  /** Refuses a leave that is still waiting. */
  closeDialog(): void {
    this.pendingLeave?.resolve(false)
    this.pendingLeave = undefined
    this.set({ dialog: null })
  }

  private async readOrCreate(path: string): Promise<ProjectPreviewFile> {
    try {
      return await this.access.requestFileAction('read', { path })
    } catch (readFailure) {
      // Creating never replaces anything, so it only succeeds where the file has been deleted.
      await this.access.requestFileAction('create', { path, directory: false }).catch(() => Promise.reject(readFailure))
      return this.access.requestFileAction('read', { path })
    }
  }

  private mayLeave(): boolean | Promise<boolean> {
    if (this.documents.dirtyTabs.length === 0) return true
    this.pendingLeave ??= deferred()
    this.set({ dialog: { kind: 'leave' } })
    return this.pendingLeave.promise
  }

  private saveOnShortcut(event: KeyboardEvent): void {
    if (event.key.toLowerCase() !== 's' || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    const tab = selectActiveTab(this.documents.state)
    // Written again as it is, a file would count as new, and a workflow that goes by times would run once more.
    if (tab?.editable && tab.dirty) void this.access.runFileCommand(() => this.saveTab(tab.path))
  }

  private refuseUnload(event: BeforeUnloadEvent): void {
    if (this.documents.dirtyTabs.length === 0) return
    event.preventDefault()
    event.returnValue = '编辑尚未保存'
  }
}

import type { ProjectFileEntry } from '../../../common/files/index.ts'
import type { FileShareTarget } from '../../../common/sharing/index.ts'
import { directoryOf, isAtOrBelow, joinPath, nameOf, renamedPath } from '../../../lib/pure/text/project-paths.ts'
import { askDesktop, Store, valueOrThrow } from '../../base/index.ts'
import type { DocumentStore } from '../documents/document-store.ts'
import { checkOpenFiles } from '../editing/check-open-files.ts'
import type { EditRecovery } from '../editing/edit-recovery.ts'
import type { FileAccess } from '../file-access.ts'
import type { FileTreeStore } from '../tree/file-tree-store.ts'

export interface InlineEditor {
  mode: 'create' | 'rename'
  /** The directory that gets the new entry, or the entry to rename. */
  path: string
  kind: ProjectFileEntry['kind']
  /** Its name was sent. After a refusal it stays open, and only Escape ends it. */
  attempted: boolean
}

export interface OpenMenu {
  of: 'tree' | 'tab'
  path: string
  x: number
  y: number
}

interface CommandState {
  menu: OpenMenu | null
  /** The workbench's own, never the system's. */
  clipboard: { path: string; move: boolean } | null
  inlineEditor: InlineEditor | null
  shareTarget: FileShareTarget | null
}

interface CommandDependencies {
  access: FileAccess
  tree: FileTreeStore
  documents: DocumentStore
  recovery: EditRecovery
}

/** What the menus and the explorer's buttons do to the project's files. */
export class CommandStore extends Store<CommandState> {
  constructor(private readonly dependencies: CommandDependencies) {
    super({ menu: null, clipboard: null, inlineEditor: null, shareTarget: null })
  }

  protected override onStart(): void {
    this.endWithView(this.dependencies.tree.notices.on('vanished', path => this.forget(path)))
  }

  openMenu(menu: OpenMenu): void {
    if (menu.of === 'tree') this.dependencies.tree.select(menu.path)
    else this.dependencies.access.clearError()
    this.set({ menu })
  }

  closeMenu(of?: OpenMenu['of']): void {
    if (!of || this.state.menu?.of === of) this.set({ menu: null })
  }

  hold(path: string, { move }: { move: boolean }): void {
    this.set({ clipboard: { path, move } })
  }

  /** Not to where the selection is: a file that was opening may have taken that along while the menu was open. */
  paste(path: string): Promise<void> {
    const { access, tree } = this.dependencies
    const { clipboard } = this.state
    return this.runAndRefresh(async () => {
      if (!clipboard) return
      const target = joinPath(tree.directoryFor(path), nameOf(clipboard.path))
      await access.requestFileAction(clipboard.move ? 'move' : 'copy', { path: clipboard.path, target })
      // Copying a large folder takes a while, in which the user may hold something else.
      if (this.state.clipboard === clipboard) this.set({ clipboard: null })
    })
  }

  trash(path: string): Promise<void> {
    return this.runAndRefresh(() => this.dependencies.access.requestFileAction('trash', { path }))
  }

  handToSystem(kind: 'reveal' | 'external', path: string): Promise<void> {
    const { access } = this.dependencies
    return access.runFileCommand(() => access.requestFileAction(kind, { path }))
  }

  copyText(text: string): Promise<void> {
    const { access } = this.dependencies
    return access.runFileCommand(async () => valueOrThrow(await askDesktop(() => access.desktop.copyText(text))))
  }

  /** A share reads the disk, so it must not look as if it held what is only in an editor. */
  openShare(path: string): Promise<void> {
    const { access, tree, documents, recovery } = this.dependencies
    return access.runFileCommand(async () => {
      if (recovery.isRestoring) throw new Error('正在恢复文件编辑，请稍后再分享。')
      if (documents.dirtyTabs.some(tab => path === '' || isAtOrBelow(tab.path, path))) {
        throw new Error('请先保存此文件或目录中的未保存编辑，再分享。')
      }
      this.set({ shareTarget: { projectId: access.projectId, path, hidden: tree.state.showHidden } })
    })
  }

  closeShare(): void {
    this.set({ shareTarget: null })
  }

  startCreate(kind: 'file' | 'directory'): void {
    const { access, tree } = this.dependencies
    const path = tree.directoryFor(tree.state.selected)
    this.set({ inlineEditor: { mode: 'create', path, kind, attempted: false } })
    void access.runFileCommand(() => tree.expand(path))
  }

  startRename(path: string): void {
    const kind = this.dependencies.tree.listings.kindOf(path) ?? 'file'
    this.set({ inlineEditor: { mode: 'rename', path, kind, attempted: false } })
  }

  cancelInlineEdit(): void {
    this.set({ inlineEditor: null })
  }

  async commitInlineEdit(typed: string): Promise<void> {
    const open = this.state.inlineEditor
    const name = typed.trim()
    if (!open || open.attempted) return
    if (!name || (open.mode === 'rename' && name === nameOf(open.path))) return this.cancelInlineEdit()
    const editor = { ...open, attempted: true }
    this.set({ inlineEditor: editor })
    await this.runAndRefresh(async () => {
      if (editor.mode === 'rename') await this.rename(editor.path, joinPath(directoryOf(editor.path), name))
      else await this.create(joinPath(editor.path, name), editor.kind === 'directory')
      // The click that committed this one may have opened the next.
      if (this.state.inlineEditor === editor) this.cancelInlineEdit()
    })
  }

  private async rename(path: string, target: string): Promise<void> {
    const { access, tree, documents } = this.dependencies
    await access.requestFileAction('rename', { path, target })
    tree.followRename(path, target)
    documents.followRename(path, target)
    this.followRename(path, target)
    void checkOpenFiles(access, documents)
  }

  /** The click that committed the name may have opened a menu or the next editor below it. */
  private followRename(from: string, to: string): void {
    const { clipboard, menu, inlineEditor } = this.state
    const rename = <Item extends { path: string }>(item: Item) => ({ ...item, path: renamedPath(item.path, from, to) })
    this.set({
      clipboard: clipboard && rename(clipboard),
      menu: menu && rename(menu),
      inlineEditor: inlineEditor?.attempted === false ? rename(inlineEditor) : inlineEditor,
    })
  }

  private async create(path: string, directory: boolean): Promise<void> {
    const { access, tree, documents } = this.dependencies
    await access.requestFileAction('create', { path, directory })
    // The new row takes the focus from the name field, which closes next. A failure is the refresh's to tell.
    await tree.listings.loadDirectory(directoryOf(path)).catch(() => {})
    if (directory) return tree.expand(path)
    tree.select(path)
    void documents.openFile(path)
  }

  private runAndRefresh(task: () => Promise<unknown>): Promise<void> {
    return this.dependencies.access.runFileCommand(async () => {
      await task()
      await this.dependencies.tree.refreshTree()
    })
  }

  private forget(gone: string): void {
    const { clipboard } = this.state
    if (clipboard && isAtOrBelow(clipboard.path, gone)) this.set({ clipboard: null })
    this.closeMenu('tree')
  }
}

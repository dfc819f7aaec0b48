/*
 * Holds which directories of a project are open, what is selected and how the tree is laid out,
 * while `DirectoryListings` holds the entries themselves. At the start the stored view is adopted,
 * `ready` is set and the open directories are read; refreshes asked for earlier do nothing.
 * Lasting changes go through `change`, which sets the state and restarts a save timer, and the end
 * saves what still waits. Refreshes and reveals each carry a run number, so that a later one
 * silences an earlier one that is still waiting for an answer.
 */
import type { FileTreeView } from '../../../common/workbench/index.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { directoryOf, isAtOrBelow, renamedPath, stepsTo } from '../../../lib/pure/text/project-paths.ts'
import { askDesktop, DirectoryListings, Store, valueOrThrow, withReadTimeout } from '../../base/index.ts'
import { type ExplorerLayout, normalizeExplorerLayout } from '../explorer-layout.ts'
import type { FileAccess } from '../file-access.ts'

interface FileTreeState {
  /** The stored view was asked for, with success or not. */
  ready: boolean
  /** Always holds the root. */
  expanded: ReadonlySet<string>
  /**
   * Empty when nothing is selected.
   */
  selected: string
  showHidden: boolean
  layout: ExplorerLayout
  treeError: string
  /** To that row, or without a path back to `scrollTop`. */
  scrollRequest: { id: number; path?: string }
}

type StoredState = Pick<FileTreeState, 'expanded' | 'selected' | 'showHidden' | 'layout'>

/**
 * Each new change restarts the wait, so steady scrolling is saved once it has paused for 300 ms.
 */
const saveDelayMs = { change: 400, scroll: 300 }

/** Which directories are open and what is selected, kept for each project. */
export class FileTreeStore extends Store<FileTreeState> {
  readonly notices = new Emitter<{ vanished: [path: string] }>()
  readonly listings: DirectoryListings
  /**
   * Kept outside the state, so that scrolling does not wake the store's subscribers.
   */
  scrollTop = 0
  /** A view that couldn't be read is never written over. */
  private viewLoaded = false
  /** Set while a change waits to be saved. */
  private cancelSave?: () => void
  /** Only a refresh that the user asks for repeats it. */
  private dismissedError = ''
  private refreshRun = 0
  /**
   * Stays 0 until something is to be revealed, which `restoreView` relies on.
   */
  private revealRun = 0

  constructor(private readonly access: FileAccess) {
    super({
      ready: false,
      expanded: new Set(['']),
      selected: '',
      showHidden: false,
      layout: normalizeExplorerLayout(undefined),
      treeError: '',
      scrollRequest: { id: 0 },
    })
    this.listings = new DirectoryListings({
      // Reads `showHidden` at the time of the request, so the state must change before the
      // listings are read again.
      readPage: (path, offset) => access.requestFileAction('list', { path, offset, hidden: this.state.showHidden }),
      onVanished: path => this.forget(path),
    })
  }

  protected override onStart(): void {
    this.endWithView(this.listings.start(), () => this.saveTreeView())
    void this.restoreView()
  }

  /** Where a new entry goes that is meant for this one: into a directory, or beside a file. */
  directoryFor(path: string): string {
    // A path that is not listed counts as a file: `a/b.txt` gives `a`.
    return this.listings.kindOf(path) === 'directory' ? path : directoryOf(path)
  }

  select(selected: string): void {
    this.change({ selected })
  }

  async expand(path: string): Promise<void> {
    // Opens the parents too, but only the directory itself is read here. A failed read rejects to
    // the caller.
    this.change({ expanded: new Set([...this.state.expanded, ...stepsTo(path)]) })
    await this.listings.loadDirectory(path)
  }

  toggle(path: string): void {
    const expanded = new Set(this.state.expanded)
    // Only this path is removed, so directories below it are open again when it is reopened.
    if (expanded.delete(path)) this.change({ expanded })
    else void this.access.runFileCommand(() => this.expand(path))
  }

  collapseAll(): void {
    this.change({ expanded: new Set(['']) })
  }

  /** A renamed directory stays open. */
  followRename(from: string, to: string): void {
    const { expanded, selected } = this.state
    this.listings.followRename(from, to)
    // Renaming `run` to `done` turns `run/raw` into `done/raw` and leaves `run2` alone.
    this.change({
      expanded: new Set([...expanded].map(path => renamedPath(path, from, to))),
      selected: renamedPath(selected, from, to),
    })
  }

  setShowHidden(showHidden: boolean): void {
    if (showHidden === this.state.showHidden) return
    this.change({ showHidden })
    // These listings were read with the other setting, so none of their pages can be kept.
    this.listings.clear()
    void this.refreshTree()
  }

  changeLayout(patch: Partial<ExplorerLayout>): void {
    this.change({ layout: { ...this.state.layout, ...patch } })
  }

  rememberScroll(scrollTop: number): void {
    this.scrollTop = scrollTop
    this.saveAfter(saveDelayMs.scroll)
  }

  clearError(): void {
    // A second call finds `treeError` empty and keeps the text remembered by the first.
    this.dismissedError = this.state.treeError || this.dismissedError
    this.set({ treeError: '' })
  }

  /** Never rejects: the first failure becomes `treeError`. */
  async refreshTree({ isAsked = false } = {}): Promise<void> {
    if (!this.state.ready) return
    if (isAsked) this.dismissedError = ''
    const run = ++this.refreshRun
    let treeError = ''
    // Parents come first, so a vanished directory is forgotten together with what was open below
    // it before those paths are asked for.
    for (const path of [...this.state.expanded].sort(parentsFirst)) {
      if (this.ended || run !== this.refreshRun) return
      try {
        if (this.state.expanded.has(path)) await this.listings.loadDirectory(path)
      } catch (error) {
        treeError ||= failureText(error, '目录刷新失败。')
        // Without the root there is no point in reading the rest.
        if (!path) break
      }
    }
    // A success has an empty text and passes, which also forgets the dismissed failure, so that it
    // can be told anew.
    if (run !== this.refreshRun || (treeError && treeError === this.dismissedError)) return
    this.dismissedError = ''
    this.set({ treeError })
  }

  /** Opens the way to the path, lists each directory as far as the page that holds the next step, and scrolls there. */
  async locateInTree(path: string): Promise<void> {
    const run = ++this.revealRun
    // Hiding the hidden files again also calls the reveal off.
    const isCurrent = () => !this.ended && run === this.revealRun && this.state.showHidden
    this.change({ expanded: new Set([...this.state.expanded, ...stepsTo(directoryOf(path))]), selected: path })
    // This may clear the listings, so it has to come before the steps are listed.
    this.setShowHidden(true)
    try {
      for (const step of stepsTo(path)) await this.listUpTo(step, isCurrent)
      if (isCurrent()) this.requestScroll(path)
    } catch (error) {
      if (isCurrent()) this.set({ treeError: failureText(error, '目录加载失败。') })
    }
  }

  private async listUpTo(path: string, isCurrent: () => boolean): Promise<void> {
    const directory = directoryOf(path)
    // It begins at the top, because the file may be newer than the listing.
    let offset: number | null = 0
    // For entry 250 the offsets are 0 and 200. It also stops after the last page, when the
    // directory is closed or when a newer reveal begins.
    while (offset !== null && isCurrent() && this.state.expanded.has(directory) && !this.listings.kindOf(path)) {
      await this.listings.loadDirectory(directory, offset)
      const listing = this.listings.of(directory)
      offset = listing ? listing.nextOffset : 0
    }
  }

  private async restoreView(): Promise<void> {
    const { desktop, projectId } = this.access
    let failure = ''
    try {
      this.adopt(valueOrThrow(await withReadTimeout(askDesktop(() => desktop.fileTreeView({ projectId })))))
    } catch (error) {
      failure = failureText(error, '目录状态恢复失败。')
    }
    // Set after a failure too, or the tree would never be read.
    this.set({ ready: true })
    await this.refreshTree()
    // Comes after the refresh, which would otherwise overwrite it with its own result.
    if (failure) this.set({ treeError: failure })
    if (this.revealRun === 0) this.requestScroll()
  }

  private adopt({ expanded, selected, hidden, directory, scrollTop }: FileTreeView): void {
    this.viewLoaded = true
    this.scrollTop = scrollTop
    // Uses `set` and not `change`, because a view just read needs no saving.
    this.set({
      expanded: new Set(['', ...Object.keys(expanded).filter(path => expanded[path])]),
      selected,
      showHidden: hidden,
      layout: normalizeExplorerLayout(directory),
    })
  }

  private requestScroll(path?: string): void {
    // The growing id makes a second wish for the same path count as new.
    this.set({ scrollRequest: { id: this.state.scrollRequest.id + 1, path } })
  }

  private forget(gone: string): void {
    const { expanded, selected } = this.state
    this.change({
      expanded: new Set([...expanded].filter(path => !isAtOrBelow(path, gone))),
      selected: isAtOrBelow(selected, gone) ? '' : selected,
    })
    this.notices.emit('vanished', gone)
  }

  private change(patch: Partial<StoredState>): void {
    this.set(patch)
    this.saveAfter(saveDelayMs.change)
  }

  private saveAfter(delayMs: number): void {
    this.cancelSave?.()
    if (this.viewLoaded) this.cancelSave = this.timers.after(delayMs, () => this.saveTreeView())
  }

  private saveTreeView(): void {
    // The timer and the end both call this; without a waiting change there is nothing to write.
    if (!this.cancelSave) return
    this.cancelSave()
    this.cancelSave = undefined
    const { desktop, projectId } = this.access
    const { expanded, selected, showHidden, layout } = this.state
    const view = {
      expanded: Object.fromEntries([...expanded].map(path => [path, true])),
      selected,
      hidden: showHidden,
      directory: layout,
      scrollTop: this.scrollTop,
    }
    void askDesktop(() => desktop.fileTreeView({ projectId, view }))
  }
}

function parentsFirst(one: string, other: string): number {
  // `b` comes before `a/c`, having fewer steps; equal depths go by name.
  return stepsTo(one).length - stepsTo(other).length || one.localeCompare(other)
}

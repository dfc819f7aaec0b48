/*
 * Keeps the open tabs and runs the read that leads to the next one. Each wish to see a file raises
 * a serial, and an answer counts only if that serial is still current, so a later choice, cancel
 * or open beats a slower read. Changes to the tabs go through one setter, which also stores the
 * active path for the next reload. The last open is kept with its options, so that a retry or a
 * rename can repeat it.
 */
import { hasCode } from '../../../common/errors/index.ts'
import type { ProjectPreviewFile } from '../../../common/files/index.ts'
import { resolveMessageFileLink } from '../../../common/links/index.ts'
import { lastSegment } from '../../../lib/pure/text/last-segment.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { renamedPath } from '../../../lib/pure/text/project-paths.ts'
import { askDesktop, Store, valueOrThrow, withReadTimeout } from '../../base/index.ts'
import { type FileAccess, slowReadTimeoutMs } from '../file-access.ts'
import { type AttachmentAddress, cleanTab, type OpenFileTab, withOpenedTab, withRenamedTabs } from './open-tab.ts'
import { type FileWorkspaceView, readFileWorkspaceView, writeFileWorkspaceView } from './workspace-view.ts'

export interface DocumentState {
  tabs: OpenFileTab[]
  activePath: string
  /**
   * Tells of the read and not of the tab on show: while the next file loads, the last one stays
   * visible.
   */
  phase: 'idle' | 'loading' | 'ready' | 'error' | 'timedOut'
  /** Of the newest wish to see a file. A read that left under another is dropped. */
  serial: number
  /**
   * Can be set while the phase is 'ready', as for a link that leads out of the project.
   */
  openError: string
  /** The document that waits for the Office component. */
  officePrompt?: { path: string; name: string; isAttachment: boolean }
  /**
   * Any open or tab choice unfolds the preview again.
   */
  previewCollapsed: boolean
}

interface OpenOptions {
  fixed?: boolean
  attachment?: AttachmentAddress
  /** Of a large file that the user has agreed to open. */
  stamp?: string
}

interface DocumentDependencies {
  access: FileAccess
  onProjectFileOpened: (path: string) => void
}

export const selectActiveTab = ({ tabs, activePath }: DocumentState) => tabs.find(({ path }) => path === activePath)

/** The open tabs, and the read of the next one. */
export class DocumentStore extends Store<DocumentState> {
  readonly view: FileWorkspaceView
  /**
   * Set by each open, even of a file that already has a tab. Once it is set, the file from before
   * the reload is no longer reopened.
   */
  private lastOpen?: { path: string; options: OpenOptions }

  constructor(private readonly dependencies: DocumentDependencies) {
    super({ tabs: [], activePath: '', phase: 'idle', serial: 0, openError: '', previewCollapsed: false })
    this.view = readFileWorkspaceView(dependencies.access.projectId)
  }

  get dirtyTabs(): OpenFileTab[] {
    return this.state.tabs.filter(({ dirty }) => dirty)
  }

  findTab(path: string): OpenFileTab | undefined {
    return this.state.tabs.find(tab => tab.path === path)
  }

  async openFile(path: string, options: OpenOptions = {}): Promise<void> {
    const { fixed = false, attachment, stamp } = options
    this.lastOpen = { path, options }
    // With a stamp the file is read even if it has a tab.
    if (this.findTab(path) && !stamp) {
      if (fixed) this.changeTab(path, { fixed })
      return this.selectTab(path)
    }
    const serial = this.begin('loading')
    // Taken before the wait, because isEditorMeantFor compares it with the tab that is active when
    // the file arrives.
    const shown = selectActiveTab(this.state)
    try {
      const file = await this.read(path, options)
      // If this read began as serial 4 and the user then chose a tab, the state is at 5 and the
      // file is dropped without a trace.
      if (serial !== this.state.serial || this.ended) return
      const mode = this.isEditorMeantFor(file, shown) ? 'edit' : 'render'
      this.setTabs(withOpenedTab(this.state.tabs, cleanTab(file, { path, fixed, attachment, mode })), path)
      this.set({ phase: 'ready' })
      if (!attachment) this.dependencies.onProjectFileOpened(path)
    } catch (error) {
      // The failure of an abandoned read must not cover the state of the newer one.
      if (serial !== this.state.serial) return
      // Neither code is shown as an error. The phase goes to idle and the prompt takes over, and
      // its retry runs the same open again.
      if (hasCode(error, 'OFFICE_REQUIRED') || hasCode(error, 'OFFICE_BUSY')) {
        const officePrompt = {
          path,
          name: (!attachment && lastSegment(path)) || 'Office 文件',
          isAttachment: Boolean(attachment),
        }
        return this.set({ phase: 'idle', officePrompt })
      }
      const phase = hasCode(error, 'READ_TIMEOUT') ? 'timedOut' : 'error'
      this.set({ phase, openError: failureText(error, '文件打开失败。') })
    }
  }

  /** Opens what was active before the window was reloaded, unless something else was asked for. */
  async reopenLastFile(): Promise<void> {
    const { active } = this.view
    if (active && !active.startsWith('attachment:') && !this.lastOpen) await this.openFile(active, { fixed: true })
  }

  async retryLoad(): Promise<void> {
    if (this.lastOpen) await this.openFile(this.lastOpen.path, this.lastOpen.options)
  }

  cancelLoad(): void {
    // The read itself is not stopped. The raised serial makes its answer worthless, and the tabs
    // stay as they are.
    this.set({ serial: this.state.serial + 1, phase: 'idle', openError: '', officePrompt: undefined })
  }

  async followPreviewLink(link: string, root: string): Promise<void> {
    const from = selectActiveTab(this.state)
    // A relative link is resolved from the active file. An attachment has no place in the project,
    // so it gives no base.
    const path = resolveMessageFileLink(link, from && !from.attachment ? from.path : '', root)
    if (!path) return this.set({ openError: '此文件不在当前项目目录内，请先切换到对应项目。' })
    // Both the page with the link and its target are pinned, so that a later preview replaces
    // neither.
    if (from) this.changeTab(from.path, { fixed: true })
    await this.openFile(path, { fixed: true })
  }

  selectTab(path: string): void {
    // This raises the serial too, so choosing a tab abandons a running read and clears its error
    // or prompt.
    this.begin('ready')
    this.setTabs(this.state.tabs, path)
  }

  /** Asks nothing, whatever is unsaved. */
  removeTab(path: string): void {
    const tabs = this.state.tabs.filter(tab => tab.path !== path)
    // Closing the active b of a, b and c activates a. Closing another tab passes undefined, which
    // makes setTabs keep the active path.
    this.setTabs(tabs, path === this.state.activePath ? (tabs[0]?.path ?? '') : undefined)
    // setTabs does not store an empty path, so without this the file closed last would open again
    // after a reload.
    if (tabs.length === 0) this.remember({ active: '' })
  }

  changeTab(path: string, patch: Partial<OpenFileTab>): void {
    this.setTabs(this.state.tabs.map(tab => (tab.path === path ? { ...tab, ...patch } : tab)))
  }

  /** Drops unsaved edits. */
  replaceContent(path: string, file: ProjectPreviewFile): void {
    this.setTabs(this.state.tabs.map(tab => (tab.path === path ? cleanTab(file, tab) : tab)))
  }

  /**
   * For a rename of run to done, run/a becomes done/a in the tabs, the active path and the last
   * open, while run2/b stays.
   */
  followRename(from: string, to: string): void {
    this.setTabs(withRenamedTabs(this.state.tabs, from, to), renamedPath(this.state.activePath, from, to))
    const { lastOpen } = this
    const path = lastOpen && renamedPath(lastOpen.path, from, to)
    // An equal path means the rename did not touch the last open, so its read can go on.
    if (!path || path === lastOpen.path) return
    this.lastOpen = { ...lastOpen, path }
    // What is being read, or waits for its component, would open under the name that has gone.
    if (this.state.phase === 'loading' || this.state.officePrompt) void this.retryLoad()
  }

  setTabs(tabs: OpenFileTab[], activePath = this.state.activePath): void {
    // Stores only a real change, as edits to a tab also come through here with the same active
    // path.
    if (activePath && activePath !== this.view.active) this.remember({ active: activePath })
    this.set({ tabs, activePath })
  }

  remember(patch: Partial<FileWorkspaceView>): void {
    Object.assign(this.view, patch)
    writeFileWorkspaceView(this.dependencies.access.projectId, this.view)
  }

  collapsePreview(): void {
    this.set({ previewCollapsed: true })
  }

  /** The line that offers another try has no words of its own, so it goes too. */
  clearError(): void {
    this.set({ openError: '', phase: this.state.phase === 'loading' ? 'loading' : 'idle' })
  }

  /** Whoever opens the editor while the last preview still shows, and types nothing, means the file that is coming. */
  private isEditorMeantFor(file: ProjectPreviewFile, shown: OpenFileTab | undefined): boolean {
    const leaving = selectActiveTab(this.state)
    // A pinned tab does not give way, so an editor opened there is meant for that tab. The new
    // file must also be editable with its source loaded, or it opens rendered.
    const isAsked = leaving?.mode === 'edit' && !leaving.fixed && shown?.mode === 'render'
    return isAsked && file.editable && !file.sourceDeferred
  }

  /**
   * Starts a new wish: clears what the last one left behind and returns the serial that the caller
   * must still find in the state after its wait.
   */
  private begin(phase: DocumentState['phase']): number {
    this.dependencies.access.clearError()
    this.set({ phase, serial: this.state.serial + 1, openError: '', officePrompt: undefined, previewCollapsed: false })
    return this.state.serial
  }

  private async read(path: string, { attachment, stamp }: OpenOptions): Promise<ProjectPreviewFile> {
    const { access } = this.dependencies
    if (!attachment) return access.requestFileAction('read', { path, confirmedLargeFileStamp: stamp })
    const answer = askDesktop(() => access.desktop.previewAttachment(attachment))
    // The fixed values come last and override the answer: an attachment is never editable here and
    // has no stamp of a file on disk.
    return { ...valueOrThrow(await withReadTimeout(answer, slowReadTimeoutMs)), editable: false, diskStamp: '' }
  }
}

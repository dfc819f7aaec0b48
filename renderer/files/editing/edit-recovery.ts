import type { EditRecoveryDocuments } from '../../../common/files/index.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { nameOf } from '../../../lib/pure/text/project-paths.ts'
import { Store } from '../../base/index.ts'
import type { DocumentStore } from '../documents/document-store.ts'
import { cleanTab, type OpenFileTab } from '../documents/open-tab.ts'
import type { FileAccess } from '../file-access.ts'

interface EditRecoveryDependencies {
  access: FileAccess
  documents: DocumentStore
}

const quietMs = 250
const retryMs = 15_000

/** Keeps unsaved edits in the main process, so that they outlast a restart. */
export class EditRecovery extends Store<{ recoveryError: string }> {
  isRestoring = false
  /** Until the stored edits have been read, storing would write over them. */
  private loaded = false
  private cancelStore?: () => void

  constructor(private readonly dependencies: EditRecoveryDependencies) {
    super({ recoveryError: '' })
  }

  protected override onStart(): void {
    const { documents } = this.dependencies
    let { tabs } = documents.state
    this.endWithView(
      documents.subscribe(() => {
        if (tabs !== documents.state.tabs) this.storeSoon()
        tabs = documents.state.tabs
      }),
    )
    void this.restoreEditRecovery()
  }

  async restoreEditRecovery(): Promise<void> {
    const { access, documents } = this.dependencies
    this.set({ recoveryError: '' })
    this.isRestoring = true
    try {
      const restored: OpenFileTab[] = []
      for (const [path, edit] of Object.entries(await access.requestFileAction('recovery', {}))) {
        restored.push(await this.restoreTab(path, edit))
      }
      if (this.ended) return
      this.loaded = true
      const { tabs, activePath } = documents.state
      const all = [...documents.dirtyTabs, ...restored, ...tabs]
      const firstOfEachPath = all.filter(tab => all.find(({ path }) => path === tab.path) === tab)
      documents.setTabs(firstOfEachPath, activePath || restored[0]?.path)
    } catch (error) {
      this.set({ recoveryError: `编辑恢复未完成，已保存的草稿仍保留。${messageOf(error)}` })
    } finally {
      this.isRestoring = false
    }
  }

  clear(): Promise<void> {
    this.cancelStore?.()
    return this.store([])
  }

  storeSoon(delayMs = quietMs): void {
    const { access, documents } = this.dependencies
    this.cancelStore?.()
    const store = () =>
      this.store(documents.dirtyTabs).catch(failure => {
        // The account may be out of reach for a moment, and the next edit may never come.
        if (!this.ended) this.storeSoon(retryMs)
        throw failure
      })
    this.cancelStore = this.timers.after(delayMs, () => access.runFileCommand(store, { background: true }))
  }

  private async restoreTab(path: string, { text, version }: EditRecoveryDocuments[string]): Promise<OpenFileTab> {
    // The edits must show even when their file has gone, or has become one that can't be edited.
    const read = await this.dependencies.access.requestFileAction('read', { path }).catch(() => undefined)
    const file = read?.editable
      ? read
      : { path, name: nameOf(path), kind: 'text' as const, text: '', version, diskStamp: '', editable: true }
    const conflict = file !== read || file.version !== version
    // The stamp is that of the content that the edits began from.
    const diskStamp = conflict ? '' : file.diskStamp
    const tab = cleanTab(file, { path, fixed: true, mode: 'edit' })
    return { ...tab, buffer: text, dirty: true, version, diskStamp, conflict }
  }

  private async store(tabs: OpenFileTab[]): Promise<void> {
    const documents = Object.fromEntries(tabs.map(({ path, buffer, version }) => [path, { text: buffer, version }]))
    if (this.loaded) await this.dependencies.access.requestFileAction('recovery', { documents })
  }
}

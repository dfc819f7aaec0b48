/*
 * Joins two states for the folder picker: the browser store knows the scope, the path and the
 * listed folders, while this store holds the typed name and how making a folder went. The browser
 * runs as long as this store does.
 */
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { Store } from '../../base/index.ts'
import { type DriveApi, type DrivePath, FolderBrowserStore, folderIdOf } from '../../drive/index.ts'

interface FolderPickerState {
  creating: boolean
  newFolderName: string
  createError: string
}

/** Finds the place for a copy in the drive, or makes it. */
export class FolderPickerStore extends Store<FolderPickerState> {
  readonly browser: FolderBrowserStore

  constructor(private readonly api: Pick<DriveApi, 'list' | 'createFolder'>) {
    super({ creating: false, newFolderName: '', createError: '' })
    this.browser = new FolderBrowserStore({ api, scope: 'owned', failedText: '云盘目录加载失败。' })
  }

  protected override onStart(): void {
    this.endWithView(this.browser.start())
  }

  goTo(path: DrivePath, scope = this.browser.state.scope): Promise<void> {
    this.set({ createError: '' })
    return this.browser.goTo(path, scope)
  }

  typeFolderName(newFolderName: string): void {
    this.set({ newFolderName, createError: '' })
  }

  async createFolder(): Promise<void> {
    const { creating, newFolderName } = this.state
    // The path is taken before the request and compared by identity afterwards, so the new listing
    // is fetched only if the user hasn't moved on.
    const { loading, path } = this.browser.state
    const name = newFolderName.trim()
    if (creating || loading) return
    if (!name) return this.set({ createError: '请输入新文件夹名称。' })
    this.set({ creating: true })
    try {
      await this.api.createFolder(name, folderIdOf(path))
      this.set({ creating: false, newFolderName: '' })
      // The other scope can be chosen meanwhile.
      if (this.browser.state.path === path) await this.goTo(path)
    } catch (error) {
      // The typed name stays after a failure, so the user can correct it instead of typing it
      // again.
      this.set({ creating: false, createError: failureText(error, '新建文件夹失败。') })
    }
  }
}

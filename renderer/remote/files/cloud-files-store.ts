import type { PreviewFile } from '../../../common/files/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { DirectoryListings, offerDownload, Store } from '../../base/index.ts'
import { type CloudSessionTarget, pollCloudQuery } from '../client/index.ts'
import { type AskComputer, downloadFile } from './download-file.ts'

interface CloudFile extends PreviewFile {
  version: string
  editable: boolean
}

export interface CloudDocument extends CloudFile {
  /** The text as it has been edited. */
  buffer: string
  editing: boolean
  /** The last attempt has failed. After another change of the file, so will every further one. */
  saveFailed?: boolean
  /** Sent to be saved since `version` was read. Each may have arrived, whatever was heard of it. */
  sentTexts?: readonly string[]
}

interface FilesState {
  expanded: ReadonlySet<string>
  documents: CloudDocument[]
  activePath: string
  /** Of the file that is being read, saved or downloaded. */
  busyPath: string
  error: string
  previewCollapsed: boolean
}

interface FilesDependencies {
  revision: number
  /** The session may change, the project doesn't. */
  target: () => CloudSessionTarget
  /** Rejects with the words to show. */
  save: (document: CloudDocument) => Promise<void>
  onActivePath: (path: string) => void
  confirm: (question: string) => boolean
}

export const isDirty = ({ text, buffer }: CloudDocument): boolean => buffer !== text

export const selectActiveDocument = ({ documents, activePath }: FilesState): CloudDocument | undefined =>
  documents.find(({ path }) => path === activePath)

/** The files of one project on a cloud computer: its tree, and the documents that are open. */
export class CloudFilesStore extends Store<FilesState> {
  readonly listings = new DirectoryListings({
    readPage: (path, offset) => this.ask({ kind: 'files.list', path, offset }),
  })
  private readonly pictureReads = new SerialQueue()
  private lastTask = 0
  private wantedPath = ''

  constructor(private readonly dependencies: FilesDependencies) {
    super({ expanded: new Set(), documents: [], activePath: '', busyPath: '', error: '', previewCollapsed: false })
  }

  protected override onStart(): void {
    this.endWithView(this.listings.start())
  }

  loadFolder(path: string): Promise<void> {
    return this.attempt(() => this.listings.loadDirectory(path))
  }

  toggleFolder(path: string): void {
    const expanded = new Set(this.state.expanded)
    if (!expanded.delete(path)) expanded.add(path)
    this.set({ expanded })
    if (expanded.has(path) && !this.listings.of(path)) void this.loadFolder(path)
  }

  /** The root, and every folder whose entries are known: those are never read again otherwise. */
  async refresh(): Promise<void> {
    await this.loadFolder('')
    const known = [...this.listings.state.listings.keys()].filter(path => path && this.listings.kindOf(path))
    await Promise.all(known.map(path => this.listings.loadDirectory(path).catch(failure => this.showFailure(failure))))
  }

  collapseAll(): void {
    this.set({ expanded: new Set() })
  }

  collapsePreview(): void {
    this.set({ previewCollapsed: true })
  }

  async open(path: string): Promise<void> {
    this.wantedPath = path
    this.set({ previewCollapsed: false })
    if (this.find(path)) return this.activate(path)
    await this.whileBusy(path, async () => {
      const file = await this.ask<CloudFile>({ kind: 'files.read', path })
      if (this.wantedPath !== path || this.find(path)) return
      this.set({ documents: [...this.state.documents, { ...file, path, buffer: file.text, editing: false }] })
      this.activate(path)
    })
  }

  close(path: string): void {
    const closed = this.find(path)
    if (closed && isDirty(closed) && !this.mayDiscard(closed)) return
    const documents = this.state.documents.filter(document => document !== closed)
    this.set({ documents })
    if (path === this.state.activePath) this.activate(documents.at(-1)?.path ?? '')
  }

  change(path: string, patch: Partial<CloudDocument>): void {
    const patched = (document: CloudDocument) => (document.path === path ? { ...document, ...patch } : document)
    this.set({ documents: this.state.documents.map(patched) })
  }

  async save(path: string): Promise<void> {
    const document = this.find(path)
    if (!document || !isDirty(document) || this.state.busyPath) return
    await this.whileBusy(path, async () => {
      const text = await this.write(document).catch(failure => {
        this.change(path, { saveFailed: true })
        throw failure
      })
      this.change(path, { text, saveFailed: false, sentTexts: [text] })
      // The text is safe. A version that can't be read now is read before the next save.
      await this.readVersion(path).catch(() => {})
    })
  }

  download({ path, name }: CloudDocument): Promise<void> {
    return this.whileBusy(path, async () => offerDownload(await downloadFile(this.ask, path), name))
  }

  /** Shows a picture that stands in a text, unless the returned function is called before it has come. */
  showPicture(path: string, show: (dataURL: string) => void): () => void {
    let isWanted = true
    void this.pictureReads.run(async () => {
      if (!isWanted) return
      // The text describes a picture that can't be read.
      const file = await this.ask<CloudFile>({ kind: 'files.read', path }).catch(() => undefined)
      if (isWanted && file?.kind === 'image' && file.dataURL) show(file.dataURL)
    })
    return () => {
      isWanted = false
    }
  }

  showError(error: string): void {
    this.set({ error })
  }

  private readonly ask: AskComputer = async <Answer>(query: Parameters<AskComputer>[0]) => {
    const { revision, target } = this.dependencies
    const answer = await pollCloudQuery<Answer>(revision, target(), query, this.signal)
    this.signal.throwIfAborted()
    return answer
  }

  /** Returns the text that was saved. */
  private async write(document: CloudDocument): Promise<string> {
    const { path, sentTexts = [] } = document
    if (sentTexts.length > 0) await this.readVersion(path)
    const latest = this.find(path) ?? document
    this.change(path, { sentTexts: [...sentTexts, latest.buffer] })
    await this.dependencies.save(latest)
    return latest.buffer
  }

  private async readVersion(path: string): Promise<void> {
    // The made-up version makes it a query of its own, which no answer from before the save can meet.
    const file = await this.ask<CloudFile>({ kind: 'files.read', path, version: `saved-${newId()}` })
    const document = this.find(path)
    if (!document) return
    const { text, sentTexts = [], buffer } = document
    const dirty = isDirty(document)
    // Somebody else has changed it. With the old version, the computer refuses to write over that.
    if (dirty && ![text, ...sentTexts].includes(file.text)) return
    this.change(path, { ...file, path, buffer: dirty ? buffer : file.text, sentTexts: undefined })
  }

  private mayDiscard({ saveFailed }: CloudDocument): boolean {
    if (saveFailed) return this.dependencies.confirm('这些编辑未能保存，关闭后会丢失。仍要关闭吗？')
    this.showError('请先保存文件编辑，再关闭此标签。')
    return false
  }

  private find(path: string): CloudDocument | undefined {
    return this.state.documents.find(document => document.path === path)
  }

  private activate(activePath: string): void {
    this.set({ activePath })
    this.dependencies.onActivePath(activePath)
  }

  private async whileBusy(path: string, work: () => Promise<void>): Promise<void> {
    const task = ++this.lastTask
    this.set({ busyPath: path })
    await this.attempt(work)
    if (task === this.lastTask) this.set({ busyPath: '' })
  }

  private async attempt(work: () => Promise<void>): Promise<void> {
    this.set({ error: '' })
    await work().catch(failure => this.showFailure(failure))
  }

  private showFailure(failure: unknown): void {
    this.set({ error: failureText(failure, '文件操作未完成') })
  }
}

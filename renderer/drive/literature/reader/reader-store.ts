import { clamp } from '../../../../lib/pure/clamp.ts'
import { cutText } from '../../../../lib/pure/text/cut-text.ts'
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import { type CancelTimer, refusalCode, Store } from '../../../base/index.ts'
import type { LiteratureApi } from '../literature-api.ts'
import type { LiteratureAnnotation, LiteratureFile, LiteratureNote, LiteratureRecord } from '../records.ts'

export interface ReaderDependencies {
  api: LiteratureApi
  record: LiteratureRecord
  file: LiteratureFile
}

interface Texts {
  quote: string
  comment: string
  note: string
}

interface ReaderState extends Texts {
  content?: Blob
  /** Known once the PDF has been opened. */
  pageCount?: number
  pageIndex: number
  zoom: number
  /** Those of the open file. */
  annotations: LiteratureAnnotation[]
  savedNote?: LiteratureNote
  saving: boolean
  error: string
  /** Something couldn't be read, and `load` tries it again. */
  incomplete: boolean
}

const placeDelayMs = 400
const longestQuote = 20_000

export const selectNoteIsEdited = ({ note, savedNote }: ReaderState) => note !== (savedNote?.content_text ?? '')

/** A quote alone may be no more than text that was selected to be copied. */
export const selectHasUnsavedText = (state: ReaderState) => selectNoteIsEdited(state) || state.comment.trim() !== ''

/** One linked PDF while it is read: the place in it, its annotations, and the record's note. */
export class ReaderStore extends Store<ReaderState> {
  /** Set while a change of page or zoom waits to be saved. */
  private cancelPlaceSave?: CancelTimer
  /** Sent, but not confirmed. */
  private sentNote?: string
  private unread = [() => this.readContent(), () => this.readAnnotations(), () => this.readNote()]

  constructor(private readonly dependencies: ReaderDependencies) {
    const pageIndex = Math.max(0, dependencies.record.reading_state.page_idx)
    const texts = { quote: '', comment: '', note: '' }
    super({ pageIndex, zoom: 1, annotations: [], ...texts, saving: false, error: '', incomplete: false })
  }

  protected override onStart(): void {
    void this.load()
  }

  /** Each is shown as it comes, so the notes can still be read when the PDF has left the drive. */
  async load(): Promise<void> {
    this.set({ error: '', incomplete: false })
    const outcomes = await Promise.all(this.unread.map(read => this.showingFailure(read)))
    // What has come may have been edited since, and isn't read again.
    this.unread = this.unread.filter((_, index) => !outcomes[index])
    this.set({ incomplete: this.unread.length > 0 })
  }

  setPageCount(pageCount: number): void {
    this.set({ pageCount })
    this.turnTo(this.state.pageIndex)
  }

  turnTo(pageIndex: number): void {
    const { pageCount = Number.POSITIVE_INFINITY } = this.state
    this.move({ pageIndex: clamp(pageIndex, 0, pageCount - 1) })
  }

  setZoom(zoom: number): void {
    this.move({ zoom })
  }

  /** For a reader that closes before the wait is over. */
  flushPlace(): void {
    if (!this.cancelPlaceSave) return
    const { api, record } = this.dependencies
    this.cancelPlaceSave()
    this.cancelPlaceSave = undefined
    void this.showingFailure(() => api.saveReadingState(record.id, this.state.pageIndex, this.state.zoom))
  }

  edit(texts: Partial<Texts>): void {
    this.set(texts)
  }

  quoteSelection(text: string): void {
    if (text.trim()) this.set({ quote: cutText(text, longestQuote) })
  }

  saveAnnotation(): Promise<void> {
    const { api, record, file } = this.dependencies
    const { pageIndex, quote, comment } = this.state
    return this.save(() =>
      this.changeAnnotations(async () => {
        const fields = { file_id: file.id, page_idx: pageIndex, quote_text: quote, comment_text: comment }
        const annotation = await api.annotate(record.id, fields)
        const { annotations, ...typed } = this.state
        // What was typed meanwhile belongs to the next annotation.
        this.set({
          annotations: [...annotations, annotation],
          quote: typed.quote === quote ? '' : typed.quote,
          comment: typed.comment === comment ? '' : typed.comment,
        })
      }),
    )
  }

  deleteAnnotation(annotationId: string): Promise<void> {
    const { api, record } = this.dependencies
    return this.changeAnnotations(async () => {
      await api.deleteAnnotation(record.id, annotationId)
      this.set({ annotations: this.state.annotations.filter(({ id }) => id !== annotationId) })
    })
  }

  async saveNote(): Promise<void> {
    const { api, record } = this.dependencies
    const { note, savedNote } = this.state
    if (!savedNote) return
    await this.save(async () => {
      const { version } = (await this.findUnconfirmedNote()) ?? savedNote
      this.sentNote = note
      this.set({ savedNote: await api.saveNote(record.id, { content_text: note, version }) })
      this.sentNote = undefined
    })
  }

  discardTexts(): void {
    this.set({ quote: '', comment: '', note: this.state.savedNote?.content_text ?? '' })
  }

  /** A save whose answer was lost may have been carried out, and the next one would conflict with it. */
  private async findUnconfirmedNote(): Promise<LiteratureNote | undefined> {
    if (this.sentNote === undefined) return undefined
    const { api, record } = this.dependencies
    const stored = await api.note(record.id, this.signal)
    return stored.content_text === this.sentNote ? stored : undefined
  }

  private async readContent(): Promise<void> {
    const { api, record, file } = this.dependencies
    this.set({ content: await api.fileContent(record.id, file.id, this.signal) })
  }

  private async readNote(): Promise<void> {
    const { api, record } = this.dependencies
    const savedNote = await api.note(record.id, this.signal)
    this.set({ savedNote, note: savedNote.content_text })
  }

  private async readAnnotations(): Promise<void> {
    const { api, record, file } = this.dependencies
    const annotations = await api.annotations(record.id, this.signal)
    this.set({ annotations: annotations.filter(({ file_id }) => file_id === file.id) })
  }

  /** What fails may have been carried out all the same, and then the list has to show it before the user tries again. */
  private async changeAnnotations(write: () => Promise<void>): Promise<void> {
    try {
      await write()
    } catch (error) {
      this.set({ error: describeFailure(error) })
      // That failure has been told, and most likely this one has the same cause.
      await this.readAnnotations().catch(() => {})
    }
  }

  private move(place: Partial<Pick<ReaderState, 'pageIndex' | 'zoom'>>): void {
    this.set(place)
    if (this.state.pageCount === undefined) return
    this.cancelPlaceSave?.()
    this.cancelPlaceSave = this.timers.after(placeDelayMs, () => this.flushPlace())
  }

  private async save(write: () => Promise<void>): Promise<void> {
    if (this.state.saving) return
    this.set({ saving: true })
    await this.showingFailure(write)
    this.set({ saving: false })
  }

  /** Returns whether the work succeeded. */
  private async showingFailure(work: () => Promise<void>): Promise<boolean> {
    try {
      await work()
      return true
    } catch (error) {
      this.set({ error: describeFailure(error) })
      return false
    }
  }
}

function describeFailure(error: unknown): string {
  return refusalCode(error) === 'LITERATURE_NOTE_CONFLICT'
    ? '其他窗口已经更新了笔记。请复制保留当前内容，再重新打开。'
    : messageOf(error)
}

import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { type CancelTimer, LatestRun, Store } from '../../base/index.ts'
import type { LiteratureApi } from './literature-api.ts'
import type { LabelKind, LiteratureFile, LiteratureLabel, LiteratureRecord } from './records.ts'

export type LiteratureFilter = { kind: 'all' | 'favorites'; id?: undefined } | { kind: LabelKind; id: string }

type OpenDialog =
  | { kind: 'editor'; record?: LiteratureRecord }
  | { kind: 'link' | 'share'; recordId: string }
  | { kind: 'label'; labelKind: LabelKind }

interface LiteratureState extends Record<LabelKind, LiteratureLabel[]> {
  keyword: string
  filter: LiteratureFilter
  /** Counted from 1. */
  page: number
  records: LiteratureRecord[]
  total: number
  selectedId: string | null
  loading: boolean
  error: string
  dialog: OpenDialog | null
  reading: { record: LiteratureRecord; file: LiteratureFile } | null
}

/** The service's, which doesn't say it. */
const pageSize = 50
const loadDelayMs = 200

export const selectHasNextPage = ({ page, total }: LiteratureState) => page * pageSize < total

export const selectRecord = ({ records, selectedId }: LiteratureState) => records.find(({ id }) => id === selectedId)

export class LiteratureStore extends Store<LiteratureState> {
  private readonly loads = new LatestRun(this.signal)
  private readonly organizing = new SerialQueue()
  private cancelLoad?: CancelTimer
  private active = false

  constructor(readonly api: LiteratureApi) {
    super({
      keyword: '',
      filter: { kind: 'all' },
      page: 1,
      records: [],
      total: 0,
      collections: [],
      tags: [],
      selectedId: null,
      loading: true,
      error: '',
      dialog: null,
      reading: null,
    })
  }

  setActive(active: boolean): void {
    this.active = active
    this.refresh()
  }

  refresh(): void {
    this.cancelLoad?.()
    this.loads.abort()
    // Not when the load begins: a write may have failed since, and the user must hear of it.
    this.set({ error: '' })
    if (this.active) this.cancelLoad = this.timers.after(loadDelayMs, () => void this.load())
  }

  search(keyword: string): void {
    this.change({ keyword, page: 1 })
  }

  chooseFilter(filter: LiteratureFilter): void {
    this.change({ filter, page: 1, selectedId: null })
  }

  turnTo(page: number): void {
    this.change({ page })
  }

  select(selectedId: string): void {
    this.set({ selectedId })
  }

  showDialog(dialog: OpenDialog | null): void {
    this.set({ dialog })
  }

  /** A save whose answer was lost may have been carried out, and then the list has to show it. */
  leaveEditor(): void {
    this.change({ dialog: null })
  }

  /** `from` may have been closed while it saved, and a dialog that was opened since stays. */
  recordSaved({ id }: LiteratureRecord, from: OpenDialog): void {
    this.change(this.state.dialog === from ? { dialog: null, selectedId: id } : {})
  }

  openReader(record: LiteratureRecord, file: LiteratureFile): void {
    this.set({ reading: { record, file } })
  }

  /** The list learns the page at once: the paper may be opened again before the refresh has come. */
  closeReader(pageIndex: number): void {
    const { reading } = this.state
    if (reading) this.patchRecord(reading.record.id, { reading_state: { page_idx: pageIndex } })
    this.change({ reading: null })
  }

  async createLabel(kind: LabelKind, name: string): Promise<boolean> {
    const { dialog } = this.state
    const isCreated = await this.act(() => this.api.createLabel(kind, name))
    if (isCreated && this.state.dialog === dialog) this.showDialog(null)
    return isCreated
  }

  deleteLabel(kind: LabelKind, { id }: LiteratureLabel): Promise<boolean> {
    return this.act(() => this.api.deleteLabel(kind, id), { filter: { kind: 'all' }, page: 1, selectedId: null })
  }

  /** Another record may have been chosen while it was being deleted. */
  deleteRecord({ id }: LiteratureRecord): Promise<boolean> {
    return this.act(async () => {
      await this.api.deleteRecord(id)
      if (this.state.selectedId === id) this.set({ selectedId: null })
    })
  }

  toggleFavorite({ id, is_favorite }: LiteratureRecord): Promise<boolean> {
    return this.act(() => this.api.setFavorite(id, !is_favorite))
  }

  unlinkFile(record: LiteratureRecord, file: LiteratureFile): Promise<boolean> {
    return this.act(() => this.api.unlinkFile(record.id, file.id))
  }

  /** The service takes whole lists, so a tick builds on the one before it, which no refresh has brought yet. */
  setLabel(shown: LiteratureRecord, kind: LabelKind, label: LiteratureLabel, isSet: boolean): Promise<boolean> {
    const organize = async () => {
      const record = this.state.records.find(({ id }) => id === shown.id) ?? shown
      const others = record[kind].filter(({ id }) => id !== label.id)
      const change = { [kind]: isSet ? [...others, label] : others }
      await this.api.organize({ ...record, ...change })
      this.patchRecord(record.id, change)
    }
    return this.act(() => this.organizing.run(organize))
  }

  /** Returns whether the write succeeded. */
  private async act(write: () => Promise<void>, afterwards: Partial<LiteratureState> = {}): Promise<boolean> {
    this.set({ error: '' })
    try {
      await write()
      this.change(afterwards)
      return true
    } catch (error) {
      this.set({ error: messageOf(error) })
      return false
    }
  }

  private change(patch: Partial<LiteratureState>): void {
    this.set(patch)
    this.refresh()
  }

  private patchRecord(recordId: string, patch: Partial<LiteratureRecord>): void {
    this.set({ records: this.state.records.map(record => (record.id === recordId ? { ...record, ...patch } : record)) })
  }

  private async load(): Promise<void> {
    const { api } = this
    const { keyword, filter, page } = this.state
    const query = {
      keyword: keyword.trim() || undefined,
      collection_id: filter.kind === 'collections' ? filter.id : undefined,
      tag_id: filter.kind === 'tags' ? filter.id : undefined,
      favorite_only: filter.kind === 'favorites',
      page,
    }
    this.set({ loading: true })
    try {
      await this.loads.run(
        signal =>
          Promise.all([api.records(query, signal), api.labels('collections', signal), api.labels('tags', signal)]),
        ([{ items, total }, collections, tags]) => {
          // The records of this page have been deleted.
          if (items.length === 0 && page > 1) this.turnTo(page - 1)
          else this.set({ records: items, total, collections, tags, loading: false })
        },
      )
    } catch (error) {
      this.set({ loading: false, error: messageOf(error) })
    }
  }
}

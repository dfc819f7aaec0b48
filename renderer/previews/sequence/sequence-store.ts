/*
 * Holds the state of one sequence preview and carries out what its controls ask for. Starting it
 * loads the index, which picks a record, which loads that record's first window. Reads go through
 * one SequenceRequests, which yields undefined for a failed or overtaken request, so each method
 * checks its answer before using it. Matches and annotations share a path that loads the right
 * window first and selects afterwards, because loading a window clears the selection. Methods that
 * wait compare the query or selection with what it was before they apply a result.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import {
  type SequenceAnnotation,
  type SequenceIndex,
  type SequencePreviewGrant,
  type SequenceRecord,
  type SequenceSourcePage,
  sequenceWindowLength,
} from '../../../common/files/index.ts'
import { clamp } from '../../../lib/pure/clamp.ts'
import { askDesktop, Store } from '../../base/index.ts'
import { SequenceRequests } from './sequence-requests.ts'
import { allowsMapViews, type MapView, type SequencePreviewSelection } from './sequence-window.ts'

interface SequenceStoreDependencies {
  desktop: Pick<DesktopApi, 'sequencePreview' | 'copyText'>
  grant: SequencePreviewGrant
}

/** What the view sets, with nothing else to follow from it. */
interface ViewFields {
  recordFilter: string
  annotationFilter: string
  windowField: string
  detailsOpen: boolean
  view: MapView
  mapSize: { width: number; height: number }
  mapReady: boolean
}

interface SequenceState extends ViewFields {
  index?: SequenceIndex
  recordId: string
  record?: SequenceRecord
  sourcePage?: SequenceSourcePage
  mode: 'sequence' | 'source'
  loading: boolean
  error: string
  query: string
  matches: number[]
  matchNumber: number
  truncated: boolean
  selection?: SequencePreviewSelection
  copied: boolean
}

const copiedMs = 2000

export class SequenceStore extends Store<SequenceState> {
  private readonly requests: SequenceRequests
  private cancelCopiedTimer?: () => void

  constructor(private readonly dependencies: SequenceStoreDependencies) {
    super({
      recordFilter: '',
      annotationFilter: '',
      windowField: '1',
      detailsOpen: false,
      view: 'linear',
      mapSize: { width: 0, height: 0 },
      mapReady: false,
      recordId: '',
      mode: 'sequence',
      loading: false,
      error: '',
      query: '',
      matches: [],
      matchNumber: 0,
      truncated: false,
      copied: false,
    })
    // Loading and error follow the requests through this callback. An overtaken request doesn't
    // report its end, so it can't switch off the loading state of the newer one.
    this.requests = new SequenceRequests({ ...dependencies, onStatus: status => this.set(status) })
  }

  protected override onStart(): void {
    // Registered before the first request, so closing the view releases the worker even while the
    // index is still loading.
    this.endWithView(() => this.requests.stop('release'))
    void this.loadIndex()
  }

  change(fields: Partial<ViewFields>): void {
    this.set(fields)
  }

  select(selection: SequencePreviewSelection | undefined): void {
    // The copied mark belongs to one selection, so any change of selection removes it.
    this.set({ selection, copied: false })
  }

  async chooseRecord(recordId: string): Promise<void> {
    // The recordId must be set first, since loadWindow reads it from the state. Matches are
    // positions in the old record and mean nothing in the new one.
    this.set({ recordId, query: '', matches: [], annotationFilter: '', mode: 'sequence' })
    const record = await this.loadWindow(0)
    // The view depends on topology, length and kind, which are known once the record has arrived.
    // If loading fails, the earlier view stays.
    if (record) this.set({ view: record.topology === 'circular' && allowsMapViews(record) ? 'both' : 'linear' })
  }

  /** The search and its matches stay. */
  async loadWindow(offset: number): Promise<SequenceRecord | undefined> {
    this.select(undefined)
    // The old window goes before the request is sent, so a failure leaves no record rather than an
    // outdated one. The field shows places counted from 1: offset 10,000 appears as 10001.
    this.set({ record: undefined, sourcePage: undefined, mapReady: false, windowField: String(offset + 1) })
    const record = await this.requests.send({ kind: 'record', recordId: this.state.recordId, offset })
    if (record) this.set({ record })
    return record
  }

  async jumpToWindowField(): Promise<void> {
    // A number field is empty when its text is no number. The host has the sentence for that.
    await this.loadWindow(Math.max(0, Number(this.state.windowField || Number.NaN) - 1))
  }

  async showSequence(): Promise<void> {
    this.set({ mode: 'sequence', sourcePage: undefined })
    // The record is kept while the source is shown, so going back needs a request only if there is
    // none.
    if (!this.state.record && this.state.recordId) await this.loadWindow(0)
  }

  async showSource(offset = 0): Promise<void> {
    // The mode changes at once, and retry relies on it to ask for the source again after a
    // failure.
    this.set({ mode: 'source', sourcePage: undefined, copied: false })
    const sourcePage = await this.requests.send({ kind: 'source', recordId: this.state.recordId, offset })
    if (sourcePage) this.set({ sourcePage })
  }

  setQuery(query: string): void {
    this.select(undefined)
    this.set({ query, matches: [] })
  }

  async runSearch(): Promise<void> {
    const { record, recordId } = this.state
    if (!record) return
    // Other programs, and the file's own source, copy a sequence in groups. While it is typed, the field keeps its text.
    const query = this.state.query.replace(/\s/g, '')
    // Writes the stripped text back to the field and drops the old matches and selection. Match
    // ends are later computed from this query's length, so it must hold no spaces.
    this.setQuery(query)
    const search = await this.requests.send({ kind: 'search', recordId, query })
    // Matches of an older text would be selected with the length of the new one.
    if (!search || query !== this.state.query) return
    this.set({ ...search, matchNumber: 0 })
    // Without matches this passes undefined, and goToMatch then leaves the window as it is.
    await this.goToMatch(search.matches[0])
  }

  async stepMatch(step: 1 | -1): Promise<void> {
    const { matches } = this.state
    // Adding the count keeps the remainder from going negative: from match 0 of 2, a step of −1
    // gives (0 − 1 + 2) % 2 = 1. It needs at least one match; the toolbar disables both step
    // buttons when there are none.
    const matchNumber = (this.state.matchNumber + step + matches.length) % matches.length
    this.set({ matchNumber })
    await this.goToMatch(matches[matchNumber])
  }

  async chooseAnnotation({ id, ranges: [range] }: SequenceAnnotation): Promise<void> {
    if (!range) return
    // Windows for annotations start at multiples of the window length, and just the first range is
    // selected. With a length of 10,000, a range from 19,000 to 21,000 opens the window at 10,000
    // and is selected up to 20,000.
    const offset = range.start - (range.start % sequenceWindowLength)
    const end = Math.min(range.end, offset + sequenceWindowLength)
    await this.selectInWindow(offset, { start: range.start, end, featureId: id })
  }

  async copySelection(): Promise<void> {
    const { recordId, selection } = this.state
    if (!selection) return
    const key = selectionKey(this.state)
    // Checked after each wait, since the selection, record or mode may change or the view may
    // close while the host or the clipboard is busy.
    const isOutdated = () => this.ended || key !== selectionKey(this.state)
    const text = await this.requests.send({ kind: 'selection', recordId, start: selection.start, end: selection.end })
    if (!text || isOutdated()) return
    const result = await askDesktop(() => this.dependencies.desktop.copyText(text))
    if (isOutdated()) return
    this.set(result.ok ? { copied: true } : { error: result.message })
    // Ends the timer of an earlier copy, which would otherwise remove the new mark before its two
    // seconds are over.
    this.cancelCopiedTimer?.()
    this.cancelCopiedTimer = this.timers.after(copiedMs, () => this.set({ copied: false }))
  }

  cancel(): void {
    this.requests.stop('cancel')
    // A stopped request returns without reporting its status, so loading has to be ended here.
    this.set({ loading: false, error: '读取已取消。' })
  }

  async retry(): Promise<void> {
    if (this.state.mode === 'source') return this.showSource()
    // An empty recordId means that no record was ever chosen, so the index is loaded again.
    // Otherwise the record reopens at its first window, whichever window was cancelled or failed.
    await (this.state.recordId ? this.loadWindow(0) : this.loadIndex())
  }

  private async loadIndex(): Promise<void> {
    const index = await this.requests.send({ kind: 'index' })
    // Prefers the first record without an error. If all have one, the first is opened anyway, and
    // an empty index stops here.
    const first = index?.records.find(record => !record.error) ?? index?.records[0]
    if (!first || this.ended) return
    this.set({ index })
    await this.chooseRecord(first.id)
  }

  private async goToMatch(start: number | undefined): Promise<void> {
    const { record, query } = this.state
    if (!record || start === undefined) return
    const end = start + query.length
    // The window starts at the match itself, but no later than one window length before the
    // record's end. In 25,000 places a match at 24,998 opens the window at 15,000.
    const offset = clamp(start, 0, record.length - sequenceWindowLength)
    await this.selectInWindow(offset, { start, end: end > record.length ? end - record.length : end })
  }

  private async selectInWindow(offset: number, selection: SequencePreviewSelection): Promise<void> {
    const { query } = this.state
    // If the window already shown starts at this offset, it is used without a request. Otherwise
    // the selection waits for the load, which clears the selection as it begins.
    const isShown = offset === this.state.record?.offset || (await this.loadWindow(offset))
    // Typing gives up the selection, also one that is still on its way.
    if (isShown && query === this.state.query) this.select(selection)
  }
}

/**
 * Covers what a copy depends on. Turning to the source changes the mode, and so also outdates a
 * copy under way.
 */
const selectionKey = ({ recordId, selection, mode }: SequenceState) =>
  [recordId, selection?.start, selection?.end, mode].join(':')

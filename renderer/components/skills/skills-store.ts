/*
 * Keeps the skills listing, the view settings and the text of one skill. `watch` lists at once and
 * again at each push; when a listing arrives, the current skill's text is read for it. The current
 * skill isn't stored but derived from the listing, the filters and `selected`, so a change to any
 * of these can call for another text. Listings and texts run in separate `LatestRun`s, which
 * `dropRequests` aborts together.
 */
import type { SkillDetail, SkillEntry, SkillsSnapshot } from '../../../common/agent/index.ts'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop, LatestRun, Store } from '../../base/index.ts'
import { filterSkills, type SkillsViewState } from './skill-list.ts'

interface SkillsState extends SkillsViewState {
  snapshot: SkillsSnapshot | null
  body: SkillDetail | null
  error: string
  loading: boolean
  parseErrorsHidden: boolean
}

interface SkillsContext {
  projectId?: string
  sessionId?: string
}

export function selectListed(state: SkillsState): SkillEntry[] {
  return filterSkills(state.snapshot?.skills ?? [], state)
}

export function selectCurrent(state: SkillsState): SkillEntry | undefined {
  const listed = selectListed(state)
  // A choice that is missing from the filtered list falls back to the first entry; an empty list
  // gives undefined.
  return listed.find(({ metadata }) => metadata.path === state.selected) ?? listed[0]
}

/** The current skill's body, unless the one at hand is another's or from an older listing. */
export function selectBody(state: SkillsState): SkillDetail | null {
  const { body, snapshot } = state
  return body && body.generation === snapshot?.generation && body.entry.id === selectCurrent(state)?.id ? body : null
}

export class SkillsStore extends Store<SkillsState> {
  private readonly listings = new LatestRun(this.signal)
  private readonly bodies = new LatestRun(this.signal)
  private context: SkillsContext = {}

  constructor(private readonly desktop: DesktopApi) {
    super({
      snapshot: null,
      body: null,
      error: '',
      loading: false,
      parseErrorsHidden: false,
      selected: null,
      query: '',
      filter: 'all',
      source: 'all',
    })
  }

  /** Nothing that was listed for another project or session stays on the page. */
  setContext(context: SkillsContext): void {
    this.context = context
    this.dropRequests()
    this.set({ snapshot: null, selected: null, body: null, error: '' })
  }

  /** Lists now and at every change, until the returned function is called. */
  watch(): Unsubscribe {
    void this.list()
    const unsubscribe = this.desktop.onSkillsChanged(() => void this.list())
    return () => {
      unsubscribe()
      this.dropRequests()
    }
  }

  async list(forceReload = false): Promise<void> {
    // A text still being read belongs to the listing about to be replaced. The old snapshot stays
    // in view meanwhile.
    this.bodies.abort()
    this.set({ loading: true, error: '' })
    await this.listings.run(
      () =>
        askDesktop(() => this.desktop.skills({ kind: 'list', ...this.context, forceReload }), '原生技能目录暂不可用。'),
      result => {
        // `loading` has to be cleared before `readBody`, which does nothing while it is set.
        if (result.ok) this.set({ snapshot: result.value, parseErrorsHidden: false, loading: false })
        else this.set({ snapshot: null, error: result.message, loading: false })
        return this.readBody()
      },
    )
  }

  select(selected: string | null): void {
    // Going back to the list with null leaves a message standing; choosing a skill clears it.
    if (selected) this.set({ error: '' })
    this.changeView({ selected })
  }

  narrow(filters: Partial<Omit<SkillsViewState, 'selected'>>): void {
    // Dropping the choice makes the first match current under the new filters.
    this.changeView({ ...filters, selected: null })
  }

  dismissError(): void {
    this.set({ error: '' })
  }

  hideParseErrors(): void {
    this.set({ parseErrorsHidden: true })
  }

  private changeView(view: Partial<SkillsViewState>): void {
    // Filtering keeps the entry objects, so comparing them by identity tells whether the current
    // skill has changed while the snapshot stays the same.
    const before = selectCurrent(this.state)
    this.set(view)
    // Choosing a skill again is the way to retry a body that failed.
    if (selectCurrent(this.state) !== before || (view.selected && !selectBody(this.state))) void this.readBody()
  }

  private async readBody(): Promise<void> {
    const { snapshot, loading } = this.state
    const id = selectCurrent(this.state)?.id
    // During a listing nothing is read, because `list` calls this again when it is done.
    if (!snapshot || loading || id === undefined) return
    // The generation names the listing that the id was taken from, since an id doesn't outlast it.
    const request = { kind: 'detail', ...this.context, id, generation: snapshot.generation } as const
    await this.bodies.run(
      () => askDesktop(() => this.desktop.skills(request), '无法读取技能正文。'),
      result => this.set(result.ok ? { body: result.value } : { error: result.message }),
    )
  }

  private dropRequests(): void {
    this.listings.abort()
    this.bodies.abort()
    // An aborted listing doesn't get to clear the flag itself, and the refresh button would stay
    // disabled.
    this.set({ loading: false })
  }
}

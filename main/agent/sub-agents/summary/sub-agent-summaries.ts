/*
 * Keeps a snapshot of what the children did and answers queries and review checks from it.
 * Notifications invalidate the snapshot and plan a rebuild, which reads the family, summarises
 * each root turn and replaces the snapshot as a whole. The revision rises only when the content
 * differs, and cursors and reading progress are tied to it. Reading the unfiltered list to its end
 * records a review, which a later registration check compares with the children that have
 * completed.
 */
import { realpath } from 'node:fs/promises'
import type { RootTurnSummary, SubAgentSummarySnapshot } from '../../../../common/conversation/index.ts'
import type { RuntimeItem, RuntimeNotification } from '../../../../common/runtime/index.ts'
import { SingleFlight } from '../../../../lib/pure/waiting/single-flight.ts'
import { Timers } from '../../../../lib/waiting/timers.ts'
import type { SummaryReader } from '../../tools/index.ts'
import { checkedLink, type RootLink } from '../root-link.ts'
import { completedChildren, isAmong, type ReviewedChild } from './child-review.ts'
import { readFamily } from './read-family.ts'
import { summarizeRootTurn } from './summarize-root-turn.ts'
import { SummaryHistory } from './summary-history.ts'
import { contentsOf, encodeCursor, findDetailPage, listPage, offsetOfCursor, parseQuery } from './summary-pages.ts'

interface SubAgentSummariesDependencies extends RootLink {
  directory: string
}

interface OfRevision {
  turn: string
  revision: number
}

const rebuildDelayMs = 300
const retryDelayMs = 3000

/** What the children did in each root turn, rebuilt from the runtime's history, and how much of it the root has read. */
export class SubAgentSummaries implements SummaryReader {
  /** Replaced, never changed in place. */
  snapshot: SubAgentSummarySnapshot

  private readonly link: RootLink
  private readonly history: SummaryHistory
  private readonly rebuilding = new SingleFlight<SubAgentSummarySnapshot>()
  private readonly timers = new Timers()
  private cancelRebuild: (() => void) | undefined
  /**
   * Counts invalidations, so that a rebuild can tell whether something changed while it was
   * reading.
   */
  private generation = 0
  /**
   * False from an invalidation or a failed rebuild until the next one succeeds. Issues of single
   * children don't affect it.
   */
  private isHistoryComplete = false
  private rootTurnIds = new Set<string>()
  /**
   * The last rebuild's issues and turns as JSON, compared to decide whether the revision rises.
   */
  private content = ''
  /** How far the unfiltered list has been read without a gap. */
  private coverage: (OfRevision & { next: number }) | undefined
  /**
   * The children as they were when the list was last read to its end. It is kept when the revision
   * moves on.
   */
  private reviewed: (OfRevision & { children: ReviewedChild[] }) | undefined
  private disposed = false

  constructor(private readonly dependencies: SubAgentSummariesDependencies) {
    const { rootThreadId } = dependencies
    this.link = checkedLink(dependencies, () => this.disposed, 'SUMMARY_CONNECTION_CHANGED')
    this.history = new SummaryHistory(this.link)
    this.snapshot = { rootThreadId, revision: 0, syncing: false, complete: false, issues: ['汇总尚未同步'], turns: [] }
  }

  notification({ method, params }: RuntimeNotification): void {
    // A new thread drops all remembered items; the other events drop those of one turn, if they
    // name both ids.
    if (method === 'thread/started') this.invalidate()
    else if (method === 'turn/started' || method === 'turn/completed') this.invalidate(params.threadId, params.turn?.id)
    else if (method === 'item/completed' && affectsSummary(params.item)) this.invalidate(params.threadId, params.turnId)
  }

  invalidate(threadId?: string, turnId?: string): void {
    if (this.disposed) return
    this.generation++
    this.history.forget(threadId, turnId)
    this.markIncomplete({ syncing: true })
    this.rebuildAfter(rebuildDelayMs)
  }

  /** A history that can't be read shows in the snapshot. It fails only when the connection has changed. */
  refresh(): Promise<SubAgentSummarySnapshot> {
    return this.rebuilding.run(async () => {
      const { generation } = this
      // This run replaces the planned one. Clearing the field lets an invalidation during the run
      // plan another.
      this.cancelRebuild?.()
      this.cancelRebuild = undefined
      try {
        await this.rebuild()
      } catch {
        // The old turns stay readable, but none counts as complete any more.
        this.markIncomplete({ syncing: false, issues: ['汇总未完整，正在补读原生记录'] })
        // Throws if the connection has changed, and then neither a retry is planned nor a change
        // announced.
        await this.link.check()
      }
      // A read that was under way may have stored outdated items after they were forgotten, so
      // everything is dropped again.
      if (generation !== this.generation) this.invalidate()
      // Does nothing if the invalidation above has already planned the earlier rebuild.
      if (!this.snapshot.complete) this.rebuildAfter(retryDelayMs)
      this.link.changed()
      return this.snapshot
    })
  }

  async query(rootTurnId: string, args: unknown) {
    const query = parseQuery(args)
    // A page after the first comes from the present snapshot without a refresh. If the revision
    // has moved since the cursor was made, the cursor is refused.
    if (!query.cursor) await this.refresh()
    await this.link.check()
    const { rootThreadId: root, revision } = this.snapshot
    const scope = { root, turn: rootTurnId, revision, filter: query.threadId ?? '' }
    const offset = query.cursor ? offsetOfCursor(query.cursor, scope) : 0
    const turn = this.findTurn(rootTurnId)
    const contents = contentsOf(turn, query)
    const header = this.headerOf(rootTurnId)
    const detail = findDetailPage(contents, query)
    if (detail) return { ...header, ...detail }

    const page = listPage(contents, header, offset, query.limit)
    const end = offset + page.data.length
    const isLast = end >= page.totalRecords
    // A filtered or incomplete list leaves the reading progress as it was.
    if (turn && header.complete && !scope.filter) this.noteRead(turn, offset, end, isLast)
    // The reviewed children are given on the last page only. `collectInteractionRefs` reads their
    // thread ids back from the answer of the summary call.
    const showsReview = isLast && !scope.filter && isOf(this.reviewed, scope)
    const reviewedChildren = showsReview ? this.reviewed?.children : undefined
    return { ...header, ...page, reviewedChildren, nextCursor: isLast ? null : encodeCursor(scope, end) }
  }

  async registrationReview(rootTurnId: string, required: boolean): Promise<ReviewedChild[]> {
    await this.refresh()
    await this.link.check()
    const turn = this.findTurn(rootTurnId)
    const completed = turn ? completedChildren(turn) : []
    // The revision isn't compared, so a review survives changes elsewhere; `isAmong` then decides
    // for each child.
    const read = turn?.complete && this.reviewed?.turn === rootTurnId ? this.reviewed.children : []
    const stillValid = completed.filter(child => isAmong(read, child))
    // When a review is required, one unread completed child is enough to fail. Otherwise the
    // children that are still validly reviewed are returned.
    if (required && (!this.isComplete(rootTurnId) || stillValid.length < completed.length)) {
      throw new Error('SUMMARY_REVIEW_REQUIRED')
    }
    return stillValid
  }

  dispose(): void {
    this.disposed = true
    this.timers.close()
    this.history.forget()
  }

  private async rebuild(): Promise<void> {
    const { link, history } = this
    const directory = await realpath(this.dependencies.directory)
    const family = await readFamily(history, link)
    const summaries: RootTurnSummary[] = []
    for (const turn of family.rootTurns) {
      const summary = await summarizeRootTurn({ link, history, family, directory }, turn)
      if (summary) summaries.push(summary)
    }
    // Comes before any field is assigned, so that nothing read over a former connection is
    // published.
    await link.check()
    const childIssues = (['listIssue', 'linkIssue'] as const).flatMap(kind =>
      family.children.flatMap(it => it[kind] ?? []),
    )
    const issues = [...family.ownershipIssues, ...new Set(childIssues)]
    const content = JSON.stringify({ issues, turns: summaries })
    // The summaries still carry revision 0 in the compared text, so the number itself makes no
    // difference. At revision 4, equal content stays at 4 and changed content becomes 5.
    const revision = this.snapshot.revision + (content === this.content ? 0 : 1)
    const turns = summaries.map(summary => ({ ...summary, revision }))
    const complete = issues.length === 0 && turns.every(turn => turn.complete)
    this.snapshot = { rootThreadId: link.rootThreadId, revision, syncing: false, complete, issues, turns }
    this.content = content
    this.rootTurnIds = new Set(family.rootTurns.map(({ id }) => id))
    this.isHistoryComplete = true
  }

  private markIncomplete(fields: Partial<SubAgentSummarySnapshot>): void {
    const turns = this.snapshot.turns.map(turn => ({ ...turn, complete: false }))
    this.snapshot = { ...this.snapshot, ...fields, complete: false, turns }
    this.isHistoryComplete = false
  }

  private rebuildAfter(delayMs: number): void {
    // A rebuild that is already planned keeps its time. Ten notifications in quick succession thus
    // lead to one rebuild, 300 ms after the first.
    this.cancelRebuild ??= this.timers.after(delayMs, () => {
      this.cancelRebuild = undefined
      // It fails only for a connection that nobody looks at any more.
      this.refresh().catch(() => {})
    })
  }

  private findTurn(rootTurnId: string): RootTurnSummary | undefined {
    return this.snapshot.turns.find(turn => turn.rootTurnId === rootTurnId)
  }

  private isComplete(rootTurnId: string): boolean {
    // A known root turn without a summary had no children and counts as complete; an unknown turn
    // id doesn't.
    return this.isHistoryComplete && this.rootTurnIds.has(rootTurnId) && this.findTurn(rootTurnId)?.complete !== false
  }

  private headerOf(rootTurnId: string) {
    const { rootThreadId, revision, syncing } = this.snapshot
    const { issues: turnIssues = [], pendingSummary = false } = this.findTurn(rootTurnId) ?? {}
    // While the history is incomplete, the turn's own issues may be outdated, so the snapshot's
    // are shown.
    const issues = [...new Set(this.isHistoryComplete ? turnIssues : this.snapshot.issues)]
    return {
      rootThreadId,
      rootTurnId,
      revision,
      complete: this.isComplete(rootTurnId),
      syncing,
      issues,
      pendingSummary,
    }
  }

  private noteRead(summary: RootTurnSummary, offset: number, end: number, isLast: boolean): void {
    const read = { turn: summary.rootTurnId, revision: summary.revision }
    // A page counts only from the start or exactly where the last one ended, at the same revision.
    // After records 0 to 2, offset 3 continues, while offset 5 changes nothing.
    if (offset > 0 && !(isOf(this.coverage, read) && this.coverage?.next === offset)) return
    this.coverage = { ...read, next: end }
    if (isLast) this.reviewed = { ...read, children: completedChildren(summary) }
  }
}

function isOf(memory: OfRevision | undefined, { turn, revision }: OfRevision): boolean {
  return memory?.turn === turn && memory.revision === revision
}

function affectsSummary(item: RuntimeItem | undefined): boolean {
  // Commentary can't be the conclusion of a running turn, and the end of a turn invalidates by
  // itself.
  if (item?.type === 'agentMessage') return item.phase !== 'commentary'
  if (item?.type === 'dynamicToolCall') return item.tool === 'report_deliverables'
  return ['fileChange', 'subAgentActivity', 'collabAgentToolCall'].includes(item?.type ?? '')
}

/*
 * Reads the statistics of the projects through the desktop API, and words one project's session
 * count and last activity as a short label. The label depends on its arguments alone, and `now`
 * can be passed in to fix the day.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { HomeProjectSummary } from '../../../common/workbench/index.ts'
import { askDesktop, LatestRun, Store } from '../../base/index.ts'

const dayMs = 86_400_000

export class ProjectSummariesStore extends Store<{ summaries: Record<string, HomeProjectSummary>; failed: boolean }> {
  private readonly reads = new LatestRun(this.signal)

  constructor(
    private readonly desktop: DesktopApi,
    private readonly revision: number,
  ) {
    super({ summaries: {}, failed: false })
  }

  async reload(): Promise<void> {
    // Empties the old numbers before the read, so a failure leaves no summaries beside `failed`.
    this.set({ summaries: {}, failed: false })
    await this.reads.run(
      () => askDesktop(() => this.desktop.workbench({ kind: 'homeProjectSummaries', revision: this.revision })),
      result => this.set(result.ok ? { summaries: result.value.homeProjectSummaries } : { failed: true }),
    )
  }
}

export function sessionCountLabel(
  summary: Pick<HomeProjectSummary, 'sessionCount' | 'lastActivityAt'>,
  now = new Date(),
): string {
  const { sessionCount, lastActivityAt } = summary
  if (!sessionCount) return '0 个会话 · 暂无会话'
  // A missing time and 0 both count as unknown. The time is in seconds, hence the factor of 1000
  // below.
  const isKnown = lastActivityAt && Number.isFinite(lastActivityAt)
  return `${sessionCount} 个会话 · ${isKnown ? dayLabel(new Date(lastActivityAt * 1000), now) : '时间未知'}`
}

function dayLabel(then: Date, now: Date): string {
  // Numbers the local calendar day as if it were a UTC one, since UTC days all have the same
  // length and daylight saving can't produce fractions. 23:50 and 00:10 the next morning are
  // therefore one day apart.
  const dayOf = (date: Date) => Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / dayMs
  const days = dayOf(now) - dayOf(then)
  // A time in the future also counts as today.
  if (days <= 0) return '今天'
  if (days === 1) return '昨天'
  if (days < 7) return `${days} 天前`
  // Rounds down: 13 days are one week and 27 are three. From 28 days on the date is shown, with
  // the year only if it differs.
  if (days < 28) return `${Math.floor(days / 7)} 周前`
  const day = `${then.getMonth() + 1}/${then.getDate()}`
  return then.getFullYear() === now.getFullYear() ? day : `${then.getFullYear()}/${day}`
}

/*
 * Shows a project's sessions and counts their progress, both from the same page of loaded
 * sessions. One function maps a session's status to its progress label, so the counts and the
 * labels in the rows agree. While more sessions can be loaded, the counts are lower bounds and are
 * marked as such.
 */
import { isBusyStatus, type SessionRow } from '../../../common/workbench/index.ts'
import { SessionMenu } from '../../base/index.ts'
import { Button } from '../../ui/index.ts'
import { sessionCountOf } from '../projects/project-entries.ts'
import type { SessionPage } from '../projects/use-session-page.ts'

/**
 * The fourth label, `可继续`, appears in the rows but isn't counted.
 */
const countedProgress = ['运行中', '等待输入', '需要处理'] as const

/**
 * Waiting and failed sessions are sorted out first, so they can't be shown as running whatever
 * `isBusyStatus` says of them.
 */
function progressOf({ status }: SessionRow): (typeof countedProgress)[number] | '可继续' {
  if (status === 'waiting_input') return '等待输入'
  if (status === 'failed') return '需要处理'
  return isBusyStatus(status) ? '运行中' : '可继续'
}

export function OverviewStatistics({ page }: { page: SessionPage }) {
  // With all sessions loaded, three matches give `3` and none gives `0`. With more to load they
  // give `3+` and `—`, because a later page could still hold a match.
  function countOf(progress: string): string {
    const count = page.sessions.filter(session => progressOf(session) === progress).length
    if (page.data && !page.hasMore) return String(count)
    return count > 0 ? `${count}+` : '—'
  }

  return (
    <div className="vrd-project-overview-stats">
      <span>
        会话 <b>{sessionCountOf(page.data)}</b>
      </span>
      {countedProgress.map(progress => (
        <span key={progress}>
          {progress} <b>{countOf(progress)}</b>
        </span>
      ))}
      {page.hasMore && <small>进展来自已加载会话，继续加载可查看其余记录。</small>}
    </div>
  )
}

interface OverviewSessionsProps {
  /** Only the sessions of a local project have a menu. */
  localProjectId: string | undefined
  page: SessionPage
  mayLink: boolean
  onOpen: (session: SessionRow) => void
  onLink: (session: SessionRow) => void
}

/**
 * An empty list reads as still loading until the page has data, and shows neither text after an
 * error. `mayLink` applies to the link buttons of all rows alike. Session times are in seconds,
 * and are multiplied by 1000 for `Date`.
 */
export function OverviewSessions({ localProjectId, page, mayLink, onOpen, onLink }: OverviewSessionsProps) {
  return (
    <section aria-label="会话">
      <h2>会话</h2>
      {page.sessions.length === 0 && !page.error && (
        <p className="vrd-project-empty">{page.data ? '暂无会话' : '正在读取会话…'}</p>
      )}
      <ul className="vrd-project-recent">
        {page.sessions.map(session => (
          <li key={session.id}>
            <button type="button" className="vrd-project-title" onClick={() => onOpen(session)}>
              {session.name || '未命名会话'}
            </button>
            <Button size="sm" variant="ghost" disabled={!mayLink} onClick={() => onLink(session)}>
              关联文件{session.topicFiles?.paths.length ? ` (${session.topicFiles.paths.length})` : ''}
            </Button>
            <small>{progressOf(session)}</small>
            <time>
              {new Date(session.updatedAt * 1000).toLocaleString('zh-CN', { dateStyle: 'short', timeStyle: 'short' })}
            </time>
            {localProjectId && <SessionMenu projectId={localProjectId} session={session} />}
          </li>
        ))}
      </ul>
      {page.hasMore && (
        <Button size="sm" variant="ghost" disabled={page.loading} onClick={page.readMore}>
          加载更多会话
        </Button>
      )}
    </section>
  )
}

/*
 * Draws one session as a row button inside its status tooltip, and the note that stands below a
 * project's rows. Both are driven by props alone: opening a session and retrying a read are left
 * to the caller.
 */
import type { ReactNode } from 'react'
import { describeSessionStatus, type SessionRow } from '../../../common/workbench/index.ts'
import { SessionStatusIcon, SessionStatusTooltip } from '../../base/index.ts'
import { Button, RowButton } from '../../ui/index.ts'
import type { SessionPage } from '../projects/use-session-page.ts'

interface SessionEntryProps {
  session: SessionRow
  current: boolean
  value?: ReactNode
  onOpen: () => void
}

/**
 * Uses || so that an empty name, too, gets the fallback.
 */
export const sessionNameOf = ({ name }: SessionRow) => name || '新会话'

export function SessionEntry({ session, current, value, onOpen }: SessionEntryProps) {
  // The two data attributes below are '' or undefined because React leaves out an undefined one,
  // so styles can test for mere presence.
  const { label, unread, kind } = describeSessionStatus(session)
  const name = sessionNameOf(session)
  return (
    <SessionStatusTooltip session={session}>
      <RowButton
        className="vrd-session-entry"
        mark={<SessionStatusIcon session={session} />}
        value={value}
        current={current}
        aria-label={`${name} · ${label}`}
        data-unread={unread ? '' : undefined}
        data-needs-attention={kind === 'waiting' ? '' : undefined}
        onClick={onOpen}
      >
        {name}
      </RowButton>
    </SessionStatusTooltip>
  )
}

/** What stands after a project's sessions when they failed, haven't come yet, or are none. */
export function SessionListNote({ page, emptyText }: { page: SessionPage; emptyText: string }) {
  // Checked before the rows, so a failure is also shown below sessions that were already read.
  if (page.error) {
    return (
      <p role="alert" className="vrd-sidebar-note" data-failed>
        <span title={page.error}>{page.error}</span>
        <Button size="sm" variant="ghost" onClick={page.retry}>
          重试
        </Button>
      </p>
    )
  }
  if (page.sessions.length > 0) return null
  // No rows and no data means still reading; no rows with data means really empty.
  return <p className="vrd-sidebar-note">{page.data ? emptyText : '正在读取会话…'}</p>
}

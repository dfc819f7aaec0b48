/*
 * Lists sessions as rows that open them, each local one followed by the web pages of its browser
 * tasks. The lists hold no data of their own: entries and actions come from the parent, and one
 * `disabled` blocks the rows of both kinds while something is opening. Only whether the pages are
 * unfolded is kept here.
 */
import { useState } from 'react'
import { type BrowserTaskStatusEntry, describeSessionStatus } from '../../../common/workbench/index.ts'
import { SessionStatusIcon } from '../../base/index.ts'
import { Button, Icon, RowButton } from '../../ui/index.ts'
import type { RunningStatusEntry } from './running-status.ts'
import { browserTaskPhaseLabel } from './status-texts.ts'

interface EntryActions {
  /** Something is being opened. */
  disabled: boolean
  onOpen: (entry: RunningStatusEntry) => void
  onOpenPage: (page: BrowserTaskStatusEntry) => void
}

const pagesAtFirst = 3

/**
 * The rest of the props is handed on whole to both kinds of row, and each takes the actions it
 * needs.
 */
export function EntryList({ entries, ...actions }: EntryActions & { entries: RunningStatusEntry[] }) {
  return (
    <ul>
      {entries.map(entry => (
        <li key={entry.key}>
          <EntryRow {...actions} entry={entry} />
          {entry.local && <WebPages {...actions} pages={entry.local.browserTasks} />}
        </li>
      ))}
    </ul>
  )
}

function EntryRow({ entry, disabled, onOpen }: EntryActions & { entry: RunningStatusEntry }) {
  const { title, projectName, location, status, group, unread, local } = entry
  const { label } = describeSessionStatus(status)
  const place = `${projectName} · ${location}`
  // Undefined for an entry without a local task, and an empty string for one without reasons. Both
  // are falsy, so the third line is left out.
  const reasons = local?.reasons.join('；')
  return (
    <RowButton
      data-lines="2"
      mark={<SessionStatusIcon session={status} />}
      value={group === 'completed' && unread ? `${label} · 未读` : label}
      disabled={disabled}
      onClick={() => onOpen(entry)}
    >
      <span title={title}>{title}</span>
      <small title={place}>{place}</small>
      {reasons && <small title={reasons}>{reasons}</small>}
    </RowButton>
  )
}

/**
 * With five pages, three are shown and the button offers the other 2. Unfolded, the end of the
 * slice is undefined, which takes them all. With three or fewer there is no button.
 */
function WebPages({ pages, disabled, onOpenPage }: EntryActions & { pages: BrowserTaskStatusEntry[] }) {
  // Kept per entry. One that moves to another list, say from running to completed, is mounted anew
  // and starts folded.
  const [expanded, setExpanded] = useState(false)
  // Must stay below `useState`: pages can come and go between renders, and React needs the same
  // hooks each time.
  if (pages.length === 0) return null
  return (
    <div className="vrd-running-pages">
      {pages.slice(0, expanded ? undefined : pagesAtFirst).map(page => (
        <RowButton
          key={`${page.executionTaskId} ${page.tabId}`}
          data-lines="2"
          mark={<Icon name="Globe" size={14} />}
          value="查看"
          disabled={disabled}
          onClick={() => onOpenPage(page)}
        >
          <span>{page.title}</span>
          <small>
            {page.executionName} · {page.lease ? browserTaskPhaseLabel(page.lease) : '网页'}
          </small>
        </RowButton>
      ))}
      {pages.length > pagesAtFirst && (
        <Button size="sm" variant="ghost" aria-expanded={expanded} onClick={() => setExpanded(!expanded)}>
          {expanded ? '折叠网页' : `展开其余 ${pages.length - pagesAtFirst} 条网页`}
        </Button>
      )}
    </div>
  )
}

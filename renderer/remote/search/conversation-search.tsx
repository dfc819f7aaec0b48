/*
 * Puts a search button with a floating menu on one session. The panel in the menu owns a
 * `ConversationSearchStore`: typing, stepping and choosing go into that store, and the match it
 * hands back goes on to `onJump` by its id. Status, results and the way to continue are drawn from
 * the store's state, so the components themselves hold nothing but whether the menu is open.
 */
import { type MouseEvent, useState } from 'react'
import type { ConversationSearchMatch } from '../../../common/conversation/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, FloatingMenu, Icon, IconButton, InlineError, Input, isEnter } from '../../ui/index.ts'
import {
  ConversationSearchStore,
  maxMatches,
  type SearchPage,
  searchLocalPage,
  searchStatusOf,
} from './conversation-search-store.ts'
import './conversation-search.css'

interface PanelProps {
  sessionId: string
  onJump: (itemId: string) => void
  /** For a session that isn't on this computer. */
  readPage?: SearchPage
}

const label = '搜索当前会话'

/**
 * The key remounts the menu when the session changes, so text and matches of one session can't
 * show up in another. A null, undefined or empty id gives a disabled button under the same label.
 */
export function ConversationSearch({
  sessionId,
  ...props
}: Omit<PanelProps, 'sessionId'> & { sessionId?: string | null }) {
  if (!sessionId) return <IconButton icon="Search" label={label} disabled />
  return <SearchMenu key={sessionId} sessionId={sessionId} {...props} />
}

function SearchMenu(props: PanelProps) {
  // The panel is mounted only while this is true. Closing the menu unmounts it, and the next
  // opening mounts a new one.
  const [open, setOpen] = useState(false)
  return (
    <FloatingMenu
      label={label}
      trigger={<Icon name="Search" />}
      triggerClass="vrd-session-search-trigger"
      className="vrd-session-search-popover"
      dismissOnScroll={false}
      onOpenChange={setOpen}
    >
      {open && <ConversationSearchPanel {...props} />}
    </FloatingMenu>
  )
}

/** The menu closes at every click on a button in it, unless the click doesn't reach it. */
const keepingOpen = (action: () => unknown) => (event: MouseEvent) => {
  event.stopPropagation()
  action()
}

function ConversationSearchPanel({ sessionId, onJump, readPage = searchLocalPage }: PanelProps) {
  const search = useOwnedStore(() => new ConversationSearchStore({ sessionId, readPage }))
  const state = useStore(search)
  const { text, matches, index } = state
  // Takes the result of `step` or `select` as it comes, and does nothing when there is no match.
  const jump = (match?: ConversationSearchMatch) => match && onJump(match.id)

  return (
    <section aria-label="当前会话搜索结果">
      <Input
        autoFocus
        aria-label="搜索当前会话内容"
        placeholder={label}
        maxLength={200}
        value={text}
        onChange={event => search.type(event.target.value)}
        onKeyDown={event => isEnter(event) && jump(search.step(event.shiftKey ? -1 : 1))}
      />
      {text.trim() && (
        <div className="vrd-session-search-status">
          <small role="status">{searchStatusOf(state)}</small>
          {matches.length > 0 && (
            <>
              <small>
                {index + 1}/{matches.length}
              </small>
              <IconButton label="上一条搜索结果" onClick={keepingOpen(() => jump(search.step(-1)))}>
                ↑
              </IconButton>
              <IconButton label="下一条搜索结果" onClick={keepingOpen(() => jump(search.step(1)))}>
                ↓
              </IconButton>
            </>
          )}
        </div>
      )}
      {matches.length > 0 && (
        <div className="vrd-session-search-results">
          {matches.map((match, at) => (
            <Match key={match.id} match={match} current={at === index} onChoose={() => jump(search.select(at))} />
          ))}
        </div>
      )}
      <WayOn search={search} />
    </section>
  )
}

/**
 * Its click isn't wrapped in `keepingOpen`, so choosing a result closes the menu, while the arrows
 * leave it open for the next step.
 */
function Match({
  match,
  current,
  onChoose,
}: {
  match: ConversationSearchMatch
  current: boolean
  onChoose: () => void
}) {
  // `start` and `length` count within `snippet`: for "abcdef" with 2 and 3 the slices are "ab",
  // "cde" (marked) and "f".
  const { author, snippet, start, length } = match
  return (
    <button type="button" className="vrd-menu-item" aria-current={current || undefined} onClick={onChoose}>
      <span>
        <b>{author}</b> {snippet.slice(0, start)}
        <mark>{snippet.slice(start, start + length)}</mark>
        {snippet.slice(start + length)}
      </span>
    </button>
  )
}

/**
 * The order of the checks matters: an error hides the other ways on until the user retries.
 */
function WayOn({ search }: { search: ConversationSearchStore }) {
  const { error, searching, nextCursor, matches } = useStore(search)
  if (error) {
    return (
      <>
        <InlineError>{error}</InlineError>
        <Button size="sm" onClick={keepingOpen(() => search.retry())}>
          重试搜索
        </Button>
      </>
    )
  }
  if (searching || !nextCursor) return null
  // Comes after the cursor check, so the notice about too many matches appears only when there is
  // more to read.
  if (matches.length >= maxMatches) return <small>匹配内容过多，请缩小搜索范围。</small>
  return (
    <Button size="sm" onClick={keepingOpen(() => search.searchOn())}>
      继续搜索
    </Button>
  )
}

/*
 * Draws what a cloud session says, from top to bottom: the loader for older pages, the turns, the
 * messages just sent, the progress line and the forms that wait for the user. Turns are computed
 * from the history's items together with the latest snapshot and the agents' summary. Messages
 * just sent come from the view's operations as echoes and pass through the same item component as
 * the history.
 */
import { useMemo, useState } from 'react'
import { sessionStateFromSnapshot } from '../../../common/conversation/index.ts'
import { keepUnchanged, useSettingsSwitch, useStore } from '../../base/index.ts'
import {
  ReadingAnchorBoundary,
  type RenderItem,
  type ShownTurn,
  StatusLine,
  shownTurns,
  type TimelineScroll,
  TurnBlock,
} from '../../timeline/index.ts'
import { type Echo, echoStatusText } from '../sending/echoes.ts'
import type { OpenSession } from '../session/open-session.ts'
import { CloudItem, type OfSession } from './cloud-item.tsx'
import { useCloudAnswerHost } from './cloud-sharing.tsx'
import { HistoryLoader } from './history-loader.tsx'
import { WaitingForms } from './waiting-forms.tsx'

/** Another session needs another `key`. It redraws with every page, so that the boundary brackets each change. */
export function CloudMessages({ view, open, scroll }: OfSession & { scroll: TimelineScroll }) {
  const { history, refresh } = open
  const { cursor } = useStore(history)
  // History is loaded only after the first snapshot, and only while the conversation is visible.
  const isLoaded = useStore(refresh, ({ snapshot }) => snapshot !== undefined)
  const { visible, progressText, waits, typesAhead } = useStore(view, ({ conditions }) => ({
    typesAhead: conditions.typesAhead,
    visible: conditions.conversationVisible,
    progressText: conditions.progressText,
    waits: conditions.waitingForUser,
  }))
  // The operations hold echoes for other targets too, so they are narrowed to this session's key.
  const echoes = useStore(view.operations, state => state.echoes.filter(({ targetKey }) => targetKey === open.key))
  const turns = useTurns(open)

  return (
    <ReadingAnchorBoundary namespace={open.key} scroll={scroll}>
      <HistoryLoader
        viewport={scroll.viewport}
        cursor={cursor}
        enabled={visible && isLoaded}
        load={(from, signal) => history.load(from, signal)}
      />
      {turns.length + echoes.length === 0 && (
        <p className="vrd-conversation-hint">{emptyTextOf(open, isLoaded, typesAhead)}</p>
      )}
      <Turns view={view} open={open} turns={turns} />
      {echoes.map(echo => (
        <EchoItem key={echo.operationId} view={view} open={open} echo={echo} />
      ))}
      {progressText && <StatusLine icon={waits ? 'Clock' : undefined}>{progressText}</StatusLine>}
      <WaitingForms view={view} open={open} />
    </ReadingAnchorBoundary>
  )
}

/**
 * The order of the cases matters. A loaded session, or one that can be typed into ahead of
 * loading, invites a task even if it has an id. Only then does the id tell a session still being
 * read from none chosen.
 */
function emptyTextOf({ target }: OpenSession, isLoaded: boolean, typesAhead: boolean): string {
  if (isLoaded || typesAhead) return '描述希望在当前项目完成的任务。'
  return target.sessionId ? '正在读取会话…' : '选择会话，或新建一个会话。'
}

/** A turn that is as it was stays the same object, and so isn't drawn again. */
function useTurns({ history, refresh, agents }: OpenSession): ShownTurn[] {
  const { items, cursor } = useStore(history)
  const snapshot = useStore(refresh, state => state.snapshot)
  const summary = useStore(agents, ({ tree }) => tree?.summary)
  // This state object is never replaced, only written to. It carries the former turns into the
  // next computation without causing a redraw.
  const [last] = useState({ turns: [] as ShownTurn[] })
  return useMemo(() => {
    // The history's items take the place of any in the snapshot, because they include the older
    // pages. Without a snapshot the items stand alone.
    const state = sessionStateFromSnapshot({ ...snapshot, items })
    last.turns = keepUnchanged(last.turns, shownTurns(state, { hasMoreHistory: cursor !== null, summary }))
    return last.turns
  }, [last, snapshot, items, cursor, summary])
}

function Turns({ view, open, turns }: OfSession & { turns: ShownTurn[] }) {
  const projectRoot = useStore(open.refresh, ({ snapshot }) => snapshot?.project_root)
  const showReasoning = useSettingsSwitch('showReasoning')
  const answerHost = useCloudAnswerHost({ view, open })
  // One record for all turns, keyed by what was expanded, so it outlasts the redrawing of a single
  // turn.
  const [expanded, setExpanded] = useState<Record<string, boolean>>({})
  // The updater form of `setExpanded` reads the former record itself. The callbacks therefore
  // don't depend on `expanded` and stay the same objects until the view or the session changes.
  const callbacks = useMemo(() => {
    const renderItem: RenderItem = shown => <CloudItem view={view} open={open} {...shown} />
    const onExpanded = (key: string, isOpen: boolean) => setExpanded(before => ({ ...before, [key]: isOpen }))
    return { renderItem, onExpanded, onFile: view.openFile }
  }, [view, open])

  return turns.map(turn => (
    <TurnBlock
      key={turn.id}
      view="cloud"
      threadId={open.target.sessionId ?? ''}
      turn={turn}
      answerHost={answerHost}
      projectRoot={projectRoot}
      showReasoning={showReasoning}
      expanded={expanded}
      {...callbacks}
    />
  ))
}

/**
 * Dresses an echo as a user message. Its attachments are passed as `cloudAttachments`, which makes
 * `CloudItem` choose the component that fetches them from the service.
 */
function EchoItem({ echo, ...session }: OfSession & { echo: Echo }) {
  const { operationId: id, text, sentAt, attachments: cloudAttachments } = echo
  // Depends on the single fields rather than on the echo: a change of its status alters only
  // `userStatus` and leaves the item as it was.
  const item = useMemo(
    () => ({ id, type: 'userMessage' as const, status: '', text, sentAt, cloudAttachments }),
    [id, text, sentAt, cloudAttachments],
  )
  // An item has no box of its own that the timeline could set apart from the turn before.
  return (
    <div>
      <CloudItem {...session} item={item} userStatus={echoStatusText(echo)} />
    </div>
  )
}

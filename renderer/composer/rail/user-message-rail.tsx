/*
 * Draws a strip of markers for the user's messages, highlights the one being read and shows a card
 * for the one that is hovered. The entries come from the session's navigation, or from the loaded
 * items when there is none, and are cut into runs that receive stable handlers. The measured
 * current id makes the strip centre its marker, while the strip's own scrolling updates its fades
 * and moves or hides the card.
 */
import { type RefObject, useEffect, useId, useMemo, useRef } from 'react'
import type { ConversationState } from '../../../common/conversation/index.ts'
import { hitlTranscriptEntries } from '../../../common/questions/index.ts'
import { inBatches } from '../../../lib/pure/in-batches.ts'
import { useStableCallback } from '../../base/index.ts'
import { MarkerRun } from './marker-run.tsx'
import { MessageCard } from './message-card.tsx'
import { useCurrentMessage } from './use-current-message.ts'
import { useHoverTarget } from './use-hover-target.ts'
import './rail.css'

interface UserMessageRailProps extends Pick<ConversationState, 'items' | 'navigation' | 'interactions'> {
  viewport: RefObject<HTMLElement | null>
  content: RefObject<HTMLElement | null>
  visible: boolean
  /** There is older history that isn't loaded. */
  hasEarlier: boolean
  onJump: (entryId: string) => void
}

const markersPerRun = 25

const labelAmongAll = (index: number) => `第 ${index + 1} 轮`
const labelAmongLoaded = (index: number) => `已加载第 ${index + 1} 条交互`

/** One marker for each thing that the user has said, along the edge of the conversation. */
export function UserMessageRail({ items, navigation, interactions, visible, onJump, ...props }: UserMessageRailProps) {
  const loaded = useMemo(() => hitlTranscriptEntries(items, interactions), [items, interactions])
  const entries = navigation?.entries ?? loaded
  // Changes when an entry is added, dropped, moved or revised, but stays an equal string when only
  // the array is new. Effects and the hover scene that depend on it then don't start over for
  // nothing.
  const signature = useMemo(
    () => entries.map(({ kind, id, revision }) => `${kind} ${id} ${revision}`).join(),
    [entries],
  )
  const runs = useMemo(() => inBatches(entries, markersPerRun), [entries])
  const loadedIds = useMemo(() => loaded.map(({ id }) => id).join(), [loaded])
  // With nothing loaded, the joined ids are an empty string, which turns the measuring off.
  const { currentId, scrollbarWidth } = useCurrentMessage(props.viewport, props.content, loadedIds, visible)
  // Hiding the rail empties the signature and stops the centring. Showing it again changes the
  // signature back, so the marker is centred anew.
  const list = useCentredMarker(currentId, visible ? signature : '')
  // Visibility is part of the scene, so hiding the rail closes an open card just as a change of
  // the entries does.
  const hover = useHoverTarget(`${visible} ${signature}`)
  const cardId = useId()
  const labelOf = props.hasEarlier && !navigation ? labelAmongLoaded : labelAmongAll
  const handlers = {
    onEnter: useStableCallback(hover.show),
    onLeave: useStableCallback(hover.leave),
    onClick: useStableCallback((id: string) => {
      hover.hide()
      onJump(id)
    }),
  }
  // This has to stay below the hooks, which React needs in the same order at each render.
  if (entries.length === 0) return null

  const { target } = hover
  const hovered = entries.findIndex(({ id }) => id === target?.id)
  return (
    <nav
      className="vrd-message-rail"
      aria-label="用户消息导航"
      hidden={!visible}
      style={{ right: scrollbarWidth + 4 }}
      onKeyDown={event => {
        if (event.key !== 'Escape' || !target) return
        // The first Escape closes just the card. Without this, handlers further up would act on
        // the same key.
        event.stopPropagation()
        hover.hide()
      }}
    >
      <div
        ref={list}
        onScroll={({ currentTarget }) => {
          markFades(currentTarget)
          hover.followScroll(currentTarget)
        }}
      >
        {runs.map((run, index) => {
          // The index of the run's first entry among all entries, 50 for the third run. As a key
          // it keeps the earlier runs mounted when entries are appended.
          const start = index * markersPerRun
          return (
            <MarkerRun
              key={start}
              run={run}
              start={start}
              labelOf={labelOf}
              cardId={cardId}
              currentId={run.find(({ id }) => id === currentId)?.id}
              hoveredId={run.find(({ id }) => id === target?.id)?.id}
              {...handlers}
            />
          )
        })}
      </div>
      {target && entries[hovered] && (
        <MessageCard
          key={target.id}
          id={cardId}
          label={labelOf(hovered)}
          entry={entries[hovered]}
          left={target.left}
          middle={target.middle}
          onEnter={hover.stay}
          onLeave={hover.leave}
        />
      )}
    </nav>
  )
}

function useCentredMarker(currentId: string | undefined, signature: string) {
  const listRef = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const list = listRef.current
    if (!list || !signature || !currentId) return
    // It also reports the size that the list has now.
    const observer = new ResizeObserver(() => {
      const marker = list.querySelector<HTMLElement>('[aria-current]')
      // Puts the middle of the marker at the middle of the list: a marker 20 high at 500, in a
      // list 200 high, gives 500 + (20 - 200) / 2 = 410. The browser clamps values beyond either
      // end.
      if (marker) list.scrollTop = marker.offsetTop + (marker.offsetHeight - list.clientHeight) / 2
      markFades(list)
    })
    observer.observe(list)
    return () => observer.disconnect()
  }, [currentId, signature])
  return listRef
}

function markFades({ dataset, scrollTop, scrollHeight, clientHeight }: HTMLElement): void {
  // Scroll positions can be fractional, so a pixel of slack keeps a fade from staying on at the
  // very end.
  dataset.fadeTop = String(scrollTop > 1)
  dataset.fadeBottom = String(scrollHeight - clientHeight - scrollTop > 1)
}

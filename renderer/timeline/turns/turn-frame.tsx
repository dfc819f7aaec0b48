import { memo, type ReactNode, use, useLayoutEffect, useRef, useState } from 'react'
import type { DisplayItem } from '../../../common/conversation/index.ts'
import { NearTurnsContext } from '../scroll/near-turns.ts'
import type { ShownTurn } from './shown-turns.ts'
import './turn.css'

/** For a turn that has never been drawn. */
const guessedHeightPx = 400

/** A turn's element. Far from the screen it keeps only its last height, and the marks by which its items are found. */
export function TurnFrame({ turn, children }: { turn: ShownTurn; children: ReactNode }) {
  const nearTurns = use(NearTurnsContext)
  const element = useRef<HTMLElement>(null)
  const [waitingHeight, setWaitingHeight] = useState<number | undefined>(guessedHeightPx)
  // A question's form holds typed text and a running clock.
  const mayWait = nearTurns !== undefined && !turn.running && !turn.shownItems.some(isQuestion)
  const waits = waitingHeight !== undefined
  if (waits && !mayWait) setWaitingHeight(undefined)

  useLayoutEffect(() => {
    if (mayWait && element.current) return nearTurns.add(element.current, waits, setWaitingHeight)
  }, [nearTurns, mayWait, waits])

  return (
    <article ref={element} className="vrd-turn" data-waiting={waits || undefined} style={{ height: waitingHeight }}>
      {waits ? <Marks items={turn.shownItems} /> : children}
    </article>
  )
}

const Marks = memo(function Marks({ items }: { items: DisplayItem[] }) {
  // The rail measures where the user's messages stand. The other marks cost no layout.
  return (
    <>
      {items.map(({ id, type }) => type === 'userMessage' && <div key={id} data-user-message-id={id} />)}
      <div hidden>
        {items.map(({ id }) => (
          <div key={id} data-timeline-item-id={id} />
        ))}
      </div>
    </>
  )
})

function isQuestion({ type, delivery }: DisplayItem): boolean {
  return type === 'hitl' || delivery === 'async'
}

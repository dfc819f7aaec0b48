/*
 * Lists messages in the order given, each with its author, its time if there is one, and its
 * parts. The time is printed as it stands, so the caller has to format it beforehand.
 */
import type { ShareCandidate } from '../../../common/sharing/index.ts'
import { SharePartView } from './share-part-view.tsx'

type TimelineItem = Pick<ShareCandidate, 'id' | 'author' | 'time' | 'parts'>

export function ShareTimeline({ items }: { items: readonly TimelineItem[] }) {
  return (
    <ol className="vrd-share-timeline">
      {items.map(({ id, author, time, parts }) => (
        <li key={id}>
          <header>
            <b>{author}</b>
            {time && <small>{time}</small>}
          </header>
          {parts.map(part => (
            <SharePartView key={part.id} part={part} />
          ))}
        </li>
      ))}
    </ol>
  )
}

/*
 * Draws one message in the chooser with a box for the whole and, unless it is atomic, a box for
 * each part. It keeps no state: ticks come from the selection entry, and clicks go to the picker
 * store, which changes the selection and so brings a new entry.
 */
import { memo } from 'react'
import type { SelectionEntry, ShareCandidate } from '../../../common/sharing/index.ts'
import { formatExactCollaborationTime } from '../../collaboration/index.ts'
import { Checkbox, CloseButton } from '../../ui/index.ts'
import { tickOf } from '../parts/file-tree.ts'
import { SharePartView } from '../parts/share-part-view.tsx'
import type { PickerStore } from './picker-store.ts'
import { isSelectable } from './review-choices.ts'

interface CandidateRowProps {
  picker: PickerStore
  candidate: ShareCandidate
  /**
   * Undefined as long as no part of the candidate is chosen.
   */
  entry: SelectionEntry | undefined
  locked: boolean
}

export const CandidateRow = memo(function CandidateRow({ picker, candidate, entry, locked }: CandidateRowProps) {
  // An atomic candidate can be taken only as a whole, so its part boxes and remove button are left
  // out.
  const { author, time, unavailable, atomic, parts } = candidate
  // The order counts from zero, so order 0 is labelled as message 1.
  const number = candidate.order + 1
  // Removing a chosen message depends on the lock alone, so it works even for one that cannot be
  // ticked.
  const disabled = locked || !isSelectable(candidate)
  return (
    <li className="vrd-share-candidate">
      <header>
        <Checkbox
          aria-label={`选择消息：${author} ${number}`}
          checked={tickOf(entry?.parts.length ?? 0, parts.length)}
          disabled={disabled}
          onClick={event => picker.toggleCandidate(candidate, { range: event.shiftKey })}
        />
        <b>{author}</b>
        <small>{unavailable ?? (time && formatExactCollaborationTime(time))}</small>
        {entry && !atomic && (
          <CloseButton
            label={`移除已选消息：${number}`}
            title="移除选择"
            iconSize={14}
            disabled={locked}
            onClick={() => picker.removeCandidate(candidate)}
          />
        )}
      </header>
      {parts.map(part => (
        <div key={part.id} className="vrd-share-candidate-part">
          {!atomic && (
            <Checkbox
              aria-label={`选择内容：${number} ${part.id}`}
              checked={entry?.parts.some(({ id }) => id === part.id) ?? false}
              disabled={disabled}
              onCheckedChange={() => picker.togglePart(candidate, part.id)}
            />
          )}
          <SharePartView part={part} />
        </div>
      ))}
    </li>
  )
})

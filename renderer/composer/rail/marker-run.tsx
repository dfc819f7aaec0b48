import { memo } from 'react'

interface MarkerRunProps {
  run: { id: string }[]
  /** The index of its first entry in the whole rail. */
  start: number
  labelOf: (index: number) => string
  // These two only when the marker is in this run.
  currentId?: string
  hoveredId?: string
  cardId: string
  onEnter: (id: string, marker: HTMLElement) => void
  onLeave: () => void
  onClick: (id: string) => void
}

/** The current marker changes all through a scroll, which must not redraw the hundreds of others. */
export const MarkerRun = memo(function MarkerRun({ run, start, onEnter, onLeave, ...props }: MarkerRunProps) {
  return (
    <div>
      {run.map(({ id }, offset) => (
        <button
          key={id}
          type="button"
          aria-label={`跳转到${props.labelOf(start + offset)}`}
          aria-current={id === props.currentId ? 'location' : undefined}
          aria-describedby={id === props.hoveredId ? props.cardId : undefined}
          onPointerEnter={({ currentTarget }) => onEnter(id, currentTarget)}
          onFocus={({ currentTarget }) => onEnter(id, currentTarget)}
          onPointerLeave={onLeave}
          onBlur={onLeave}
          onClick={() => props.onClick(id)}
        />
      ))}
    </div>
  )
})

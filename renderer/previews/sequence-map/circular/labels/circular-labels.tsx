/*
 * Draws the labels outside the circle, with their leader lines, and opens a box of names when the
 * pointer enters a grouped one. Grouping is worked out again on each render from the labels and
 * the area, and the only state is the id of the hovered group. While the box is open it replaces
 * that group's label, and it closes when the pointer leaves it.
 */
import { Fragment, useState } from 'react'
import type { Point, Size } from '../../layout/size.ts'
import { layOutGroupBox } from './group-box.ts'
import { groupOverlappingLabels, type LabelArea, type LabelGroup, type OuterLabel } from './label-groups.ts'

/**
 * A group always has a first label, and no label belongs to two groups, so this id serves as the
 * key.
 */
const idOf = (group: LabelGroup) => group.labels[0].id

/** The names that don't fit along their arcs. Each text bears its element's id, so a press on it selects the element. */
export function CircularLabels({ labels, ...area }: LabelArea & { labels: OuterLabel[] }) {
  const [hoveredId, setHoveredGroup] = useState('')
  const groups = groupOverlappingLabels(labels, area)
  // Groups are rebuilt on each render, so the hovered one is looked up by id. If turning or
  // resizing leaves that label ungrouped, the box disappears.
  const hovered = groups.find(group => group.grouped && idOf(group) === hoveredId)
  const close = () => setHoveredGroup('')

  return (
    <g className="la-vz-circular-labels" onPointerLeave={close}>
      {groups
        .filter(group => group !== hovered)
        .map(group => (
          <Label key={idOf(group)} group={group} onOpen={() => setHoveredGroup(idOf(group))} />
        ))}
      {hovered && <CircularLabelGroupOverlay group={hovered} size={area.size} onClose={close} />}
    </g>
  )
}

function Label({ group, onOpen }: { group: LabelGroup; onOpen: () => void }) {
  // A fanned-out label has a forkCoor, and its leader line bends there. Other labels get one
  // straight line.
  const { name, lineCoor, forkCoor, textCoor, textAnchor, grouped } = group
  return (
    <g id={grouped ? `${idOf(group)}-label` : undefined}>
      <LeaderLine from={lineCoor} to={forkCoor ?? textCoor} />
      {forkCoor && <LeaderLine from={forkCoor} to={textCoor} />}
      <text
        id={idOf(group)}
        className="la-vz-circular-label"
        {...textCoor}
        textAnchor={textAnchor}
        onPointerEnter={grouped ? onOpen : undefined}
      >
        {name}
      </text>
    </g>
  )
}

function CircularLabelGroupOverlay({ group, size, onClose }: { group: LabelGroup; size: Size; onClose: () => void }) {
  const { x, frame, rows } = layOutGroupBox(group, size)
  // Compared by identity below, so that no comma follows the final name.
  const last = rows.at(-1)?.names.at(-1)
  // The frame is drawn twice: filled white beneath the text to hide the map, then as an outline
  // above it.
  return (
    <g className="la-vz-label-box" onPointerLeave={onClose}>
      <LeaderLine from={group.forkCoor ?? group.lineCoor} to={group.textCoor} />
      <rect {...frame} fill="white" />
      {rows.map(({ names, y }) => (
        <text key={y} x={x} y={y}>
          {names.map(label => (
            <Fragment key={label.id}>
              <tspan id={label.id} className="la-vz-circular-label" tabIndex={-1}>
                {label.name}
              </tspan>
              {label !== last && ','}
            </Fragment>
          ))}
        </text>
      ))}
      <rect {...frame} fill="none" stroke="black" strokeWidth={1.5} />
    </g>
  )
}

function LeaderLine({ from, to }: { from: Point; to: Point }) {
  return <path className="la-vz-label-line" d={`M ${from.x} ${from.y} L ${to.x} ${to.y}`} />
}

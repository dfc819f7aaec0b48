/*
 * Draws the ruler under a block: a line with ticks and the numbers of their bases.
 */
import { use } from 'react'
import { SequenceWindowOffsetContext } from '../contexts.ts'
import type { Block, LinearInputs } from './blocks.ts'
import { linearTicks, tickSpacing } from './linear-ticks.ts'

export function LinearIndex({ block: { frame, indexY }, inputs }: { block: Block; inputs: LinearInputs }) {
  const spacing = tickSpacing(inputs.zoom.linear, inputs.seqType)
  const ticks = linearTicks(frame, spacing, use(SequenceWindowOffsetContext), inputs.size.width)
  // The line runs to the frame's lastBase and not to the full width, so under a short last block
  // it stops with the letters.
  return (
    <g className="la-vz-linear-index" transform={`translate(0, ${indexY})`}>
      <path className="la-vz-index-line" d={`M 0 1 H ${frame.xOf(frame.lastBase)}`} />
      {ticks.map(({ label, x, labelX }) => (
        <g key={label}>
          <path className="la-vz-index-tick" d={`M ${x} 1 V 8`} />
          <text className="la-vz-index-tick-label" x={labelX} y={10}>
            {label}
          </text>
        </g>
      ))}
    </g>
  )
}

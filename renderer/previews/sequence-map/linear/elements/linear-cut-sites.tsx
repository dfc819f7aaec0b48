/*
 * Draws a block's cut sites as a highlight, a stepped cut line and a name. cutSiteMarks turns the
 * sites into x coordinates once, and both the shapes and the labels are made from those marks.
 * Highlight and label share the same hover handlers, so pointing at either emphasizes the site.
 */
import type { SyntheticEvent } from 'react'
import { emphasizeCutSite } from '../../layout/emphasis.ts'
import { useRegistration } from '../../selection/use-registration.ts'
import { type Block, markLift } from '../blocks.ts'
import { type CutSiteMark, cutSiteMarks, placeCutSiteLabels } from './cut-site-marks.ts'

const emphasisOf = (id: string) => ({
  onPointerOver: (event: SyntheticEvent) => emphasizeCutSite(event, id, true),
  onPointerOut: (event: SyntheticEvent) => emphasizeCutSite(event, id, false),
})

export function LinearCutSites({ block, lineHeight, width }: { block: Block; lineHeight: number; width: number }) {
  if (block.cutSites.length === 0) return null
  // A site across the origin can give two marks in one block, so the key below includes the
  // highlight's x.
  const marks = cutSiteMarks(block.cutSites, block.frame)
  return (
    <g className="la-vz-cut-sites" transform={`translate(0, ${block.cutSiteY - markLift})`}>
      {marks.map(mark => (
        <LinearCutSite key={`${mark.site.id} ${mark.highlight.x}`} mark={mark} lineHeight={lineHeight} />
      ))}
      {placeCutSiteLabels(marks, width).map(({ site: { id, name }, x }) => (
        <text key={x} id={id} className={`la-vz-cut-site-text ${id}-label`} x={x} {...emphasisOf(id)}>
          {name}
        </text>
      ))}
    </g>
  )
}

/** Three lines of equal height: the labels, the top strand, the bottom strand. */
function LinearCutSite({ mark, lineHeight }: { mark: CutSiteMark; lineHeight: number }) {
  const { site, highlight, topCut, bottomCut, connector } = mark
  const { id, start, end } = site
  useRegistration({ ref: id, type: 'ENZYME', viewer: 'LINEAR', start, end })

  // The y where the two strands meet. With a line height of 20 and cuts at 110 and 150, the path
  // goes up from 110 40, across by 40, and down from 150 40.
  const between = 2 * lineHeight
  // Cuts are compared with undefined because 0 is a valid x. If one cut lies in another block, its
  // stroke is missing and the connector stops at the block's edge.
  const strokes = [
    topCut !== undefined && `M ${topCut} ${between} v ${-lineHeight}`,
    connector && `M ${connector.x} ${between} h ${connector.width}`,
    bottomCut !== undefined && `M ${bottomCut} ${between} v ${lineHeight}`,
  ]
  return (
    <>
      <rect
        id={id}
        className={`la-vz-cut-site-highlight ${id}`}
        {...highlight}
        y={lineHeight}
        height={2 * lineHeight}
        {...emphasisOf(id)}
      />
      <path className={`la-vz-cut-site ${id}`} d={strokes.filter(Boolean).join(' ')} />
    </>
  )
}

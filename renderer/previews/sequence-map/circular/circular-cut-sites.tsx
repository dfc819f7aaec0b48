/*
 * Marks on the circular map where enzymes cut. A site is drawn as if it began at the top, and its
 * group is then turned to its start: a coloured box over its bases, and on that a stepped line
 * along the cut. Lengths and cuts are therefore counted from the start of the site.
 */
import { unwrap } from '../map-element.ts'
import { useRegistration } from '../selection/use-registration.ts'
import type { CutSite } from '../sequence/cut-sites.ts'
import { type Circle, mostWrittenBases } from './circle.ts'

export function CircularCutSites({ circle, cutSites }: { circle: Circle; cutSites: CutSite[] }) {
  if (cutSites.length === 0) return null
  return (
    <g className="la-vz-circular-cutsites">
      {cutSites.map(site => (
        <CircularCutSite key={site.id} circle={circle} site={site} />
      ))}
    </g>
  )
}

/** The top strand is the outer side. */
function CircularCutSite({ circle, site }: { circle: Circle; site: CutSite }) {
  const { radius, seqLength } = circle
  const { id, start } = site
  const fromStart = (position: number) => unwrap(position, start, seqLength) - start
  const length = fromStart(site.end)
  const fcut = fromStart(site.fcut)
  const rcut = fromStart(site.rcut)
  useRegistration({ ref: id, type: 'ENZYME', viewer: 'CIRCULAR', start, end: start + length })

  const reachesOverBases = seqLength < mostWrittenBases
  const outerRadius = radius + (reachesOverBases ? 43.5 : 14)
  // The line changes strands at this radius: the top strand's cut comes in to it from the outer
  // edge, and the bottom strand's goes on from it to the circle.
  const boundary = radius + (reachesOverBases ? 22.5 : 7)
  // Cuts at 1 and 5 are joined by an arc from 1 to 5, whichever strand is cut first. With equal
  // cuts its length is 0, and the two radial lines form one.
  const overhang = { offset: Math.min(fcut, rcut), length: Math.abs(fcut - rcut) }

  return (
    <g id={`la-vz-circular-cutsite-${id}`} transform={circle.getRotation(start)}>
      <path
        id={id}
        className="la-vz-cut-site la-vz-cut-site-box"
        d={circle.genArc({ innerRadius: radius, outerRadius, length })}
        style={{ fill: site.enzyme.color }}
      />
      <path className="la-vz-cut-site" d={circle.radialLine(fcut, outerRadius, boundary)} />
      <path
        className="la-vz-cut-site"
        d={circle.genArc({ innerRadius: boundary, outerRadius: boundary, ...overhang })}
      />
      <path className="la-vz-cut-site" d={circle.radialLine(rcut, boundary, radius)} />
    </g>
  )
}

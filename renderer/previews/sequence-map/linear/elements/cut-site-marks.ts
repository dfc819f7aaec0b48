import { labelCharWidth } from '../../layout/size.ts'
import type { CutSite } from '../../sequence/cut-sites.ts'
import type { BlockFrame, Span } from '../block-frame.ts'

/** What a block shows of a cut site, in x coordinates. A cut that lies in another block is absent. */
export interface CutSiteMark {
  site: CutSite
  highlight: Span
  topCut?: number
  bottomCut?: number
  connector?: Span
}

export function cutSiteMarks(sites: CutSite[], frame: BlockFrame): CutSiteMark[] {
  const { firstBase, lastBase, seqLength } = frame
  // A cut on a block's edge is drawn on the side where the other strand's cut lies.
  const isHere = (cut: number, other: number) => {
    if (cut === firstBase) return firstBase < other && other <= lastBase
    if (cut === lastBase) return firstBase <= other && other <= lastBase
    return firstBase < cut && cut < lastBase
  }

  const marks = sites.map((site, index) => {
    const { start, end } = frame.unwrapped(index, site, sites)
    const withinSite = (cut: number) => (cut < start ? cut + seqLength : cut > end ? cut - seqLength : cut)
    const [fcut, rcut] = site.start < site.end ? [site.fcut, site.rcut] : [withinSite(site.fcut), withinSite(site.rcut)]
    const top = isHere(fcut, rcut)
    const bottom = isHere(rcut, fcut)
    return {
      site,
      highlight: frame.findXAndWidth(start, end),
      topCut: top ? frame.xOf(fcut) : undefined,
      bottomCut: bottom ? frame.xOf(rcut) : undefined,
      connector: top || bottom ? frame.findXAndWidth(Math.min(fcut, rcut), Math.max(fcut, rcut)) : undefined,
    }
  })
  return marks.filter(({ highlight }) => highlight.width > 0)
}

/** A site is named in the block of its top cut. Labels give way to the right, and one pushed off the block is left out. */
export function placeCutSiteLabels(marks: CutSiteMark[], blockWidth: number): { site: CutSite; x: number }[] {
  const named = marks.filter(({ topCut }) => topCut !== undefined).sort((a, b) => (a.topCut ?? 0) - (b.topCut ?? 0))
  let previousEnd = -Infinity
  return named.flatMap(({ site, highlight }) => {
    const width = site.name.length * labelCharWidth
    const rightmost = blockWidth - width
    let x = Math.min(highlight.x, rightmost)
    while (x < previousEnd) x += 2 * labelCharWidth
    previousEnd = x + width
    return x > rightmost ? [] : [{ site, x }]
  })
}

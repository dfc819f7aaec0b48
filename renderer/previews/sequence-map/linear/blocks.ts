/*
 * Cuts a sequence into lines of bpsPerBlock letters and works out what each line shows and at
 * which height. Elements are brought into range and stacked over the whole sequence first and
 * split by block afterwards, so overlaps are judged once and not per block. One running sum of
 * heights places the parts inside a block, and a second one places the blocks under one another.
 */
import type { Size } from '../layout/size.ts'
import { splitElementsIntoBlocks, splitRowsIntoBlocks } from '../layout/split-into-blocks.ts'
import { stackElements } from '../layout/stack-elements.ts'
import type { MapContent } from '../map-content.ts'
import type { MapElement } from '../map-element.ts'
import type { CutSite } from '../sequence/cut-sites.ts'
import { type MapTranslation, translateRanges } from '../sequence/translation.ts'
import { BlockFrame } from './block-frame.ts'

export interface LinearInputs extends MapContent {
  /** A block's width and the map's height. */
  size: Size
  bpsPerBlock: number
  charWidth: number
  lineHeight: number
  elementHeight: number
  seqFontSize: number
  zoom: { linear: number }
  bpColors: Record<string | number, string>
}

export interface Row<T> {
  /** From the block's top. */
  y: number
  elements: T[]
}

interface BlockElements {
  forwardPrimers: MapElement[][]
  reversePrimers: MapElement[][]
  translations: MapTranslation[][]
  annotations: MapElement[][]
  cutSites: CutSite[]
}

/** One line of the sequence with all that is stacked on it. */
export interface Block extends ReturnType<typeof layOutBlock> {
  id: string
  frame: BlockFrame
  seq: string
  compSeq: string
  /** From the top of the first block. */
  y: number
  cutSites: CutSite[]
  search: MapElement[]
  highlights: MapElement[]
}

/** The selection reaches this far above a block. */
export const selectionOverhang = 5
/** Boxes around letters begin this far above their row, which centres the capitals in them. */
export const markLift = 3

/** Zoomed out, a base is too narrow for its letter or a cut. */
export function isZoomed({ zoom }: Pick<LinearInputs, 'zoom'>): boolean {
  return zoom.linear > 10
}

export function cutIntoBlocks(inputs: LinearInputs): Block[] {
  const { seq, compSeq, seqType, primers, charWidth } = inputs
  // With bpsPerBlock at 0 the whole sequence forms one block. An empty sequence would still leave
  // 0 to divide by, so count checks seq itself.
  const bpsPerBlock = inputs.bpsPerBlock || seq.length
  const count = seq ? Math.ceil(seq.length / bpsPerBlock) : 0
  const stacked = <T extends MapElement>(elements: T[]) =>
    splitRowsIntoBlocks(
      stackElements(
        elements.map(element => normalised(element, seq.length)),
        seq.length,
      ),
      bpsPerBlock,
      count,
    )
  const flat = <T extends MapElement>(elements: T[]) => splitElementsIntoBlocks(elements, bpsPerBlock, count)

  // Primers with a direction other than 1 or -1 land in neither list and take up no row.
  const forwardPrimers = stacked(primers.filter(({ direction }) => direction === 1))
  const reversePrimers = stacked(primers.filter(({ direction }) => direction === -1))
  const translations = stacked(translateRanges(inputs.translations, seq, seqType))
  const annotations = stacked(inputs.annotations)
  // The empty list when zoomed out also keeps layOutBlock from reserving a line for the labels.
  const cutSites = flat(isZoomed(inputs) ? inputs.cutSites : [])
  const search = flat(inputs.search.filter(({ direction }) => direction === 1 || inputs.showComplement))
  const highlights = flat(inputs.highlights)

  const blocks: Block[] = []
  for (let index = 0, y = 0; index < count; index++) {
    const here = <T>(lists: T[][]) => lists[index] ?? []
    const firstBase = index * bpsPerBlock
    // The last block may get fewer letters, and its frame ends with them: 100 bases in blocks of
    // 60 give 0-60 and 60-100.
    const letters = seq.slice(firstBase, firstBase + bpsPerBlock)
    const layout = layOutBlock(inputs, {
      forwardPrimers: here(forwardPrimers),
      reversePrimers: here(reversePrimers),
      translations: here(translations),
      annotations: here(annotations),
      cutSites: here(cutSites),
    })
    blocks.push({
      ...layout,
      id: `${letters}${index}`,
      frame: new BlockFrame(firstBase, firstBase + letters.length, charWidth, seq.length),
      seq: letters,
      compSeq: compSeq.slice(firstBase, firstBase + bpsPerBlock),
      y,
      cutSites: here(cutSites),
      search: here(search),
      highlights: here(highlights),
    })
    y += layout.height
  }
  return blocks
}

/** An element that only touches the origin doesn't cross it. */
function normalised<T extends MapElement>(element: T, seqLength: number): T {
  let { start, end } = element
  if (end > seqLength) end %= seqLength
  // Has to follow the modulo, which can itself produce 0. For a length of 100, 90-200 becomes 90-0
  // and then 90-100, while 90-110 becomes 90-10 and 100-10 becomes 0-10.
  if (end === 0 && start > 0) end = seqLength
  if (start === seqLength && end < start) start = 0
  return { ...element, start, end }
}

/** From the top down. The block's height follows from the same sums, so nothing can outgrow it. */
function layOutBlock(inputs: LinearInputs, elements: BlockElements) {
  const { lineHeight, elementHeight } = inputs
  const zoomed = isZoomed(inputs)
  let bottom = 0
  // Reserves a strip and returns its top, so the order of the calls below is the order on the
  // screen.
  const take = (height: number) => {
    bottom += height
    return bottom - height
  }
  const takeRows = <T>(rows: T[][], heightOf = (_row: T[]) => elementHeight): Row<T>[] =>
    rows.map(row => ({ elements: row, y: take(heightOf(row)) }))

  const forwardPrimerRows = takeRows(elements.forwardPrimers)
  // A height of 0 still yields a y, which is then the same as that of the next strip.
  const cutSiteY = take(elements.cutSites.length > 0 ? lineHeight : 0)
  // A protein's letters are its translation row.
  const seqY = take(inputs.seqType === 'aa' ? 0 : lineHeight)
  const compY = take(zoomed && inputs.showComplement ? lineHeight : 0)
  const reversePrimerRows = takeRows(elements.reversePrimers)
  // One name is enough to double the row, because handles are drawn an elementHeight below the
  // amino acids.
  const translationRows = takeRows(elements.translations, row => (row.some(({ name }) => name) ? 2 : 1) * elementHeight)
  const annotationRows = takeRows(elements.annotations)

  const rows = { forwardPrimerRows, reversePrimerRows, translationRows, annotationRows }
  const indexY = bottom + (Object.values(rows).some(list => list.length > 0) ? 3 : 0)
  // The shading starts selectionOverhang above the block, so with this height it ends exactly at
  // indexY.
  const selectionHeight = indexY + selectionOverhang
  const edgeHeight = !zoomed && selectionHeight <= elementHeight ? elementHeight : selectionHeight + 9
  // Counts from bottom, not from indexY, so the gap of 3 adds nothing to the height. With bottom
  // at 40, a line height of 20 and an index, the block is 40 + 20 + 22 = 82 high.
  const height = bottom + (inputs.showIndex ? lineHeight : 0) + 1.1 * lineHeight
  return { ...rows, cutSiteY, seqY, compY, indexY, selectionHeight, edgeHeight, height }
}

/*
 * Draws one block of the linear map as an SVG and spreads the surface's props on it, so that the
 * pointer can be placed among the block's bases. Marks, arrows, letters and cut sites are laid
 * down in paint order, each later one over the earlier. `Strand` draws the sequence and its
 * complement alike.
 */
import { memo } from 'react'
import { useSequenceSurface } from '../selection/use-registration.ts'
import { type Block, isZoomed, type LinearInputs } from './blocks.ts'
import { LinearAnnotationRows, LinearPrimerRows } from './elements/linear-arrows.tsx'
import { LinearCutSites } from './elements/linear-cut-sites.tsx'
import { LinearHighlights, LinearSearchResults } from './elements/linear-marks.tsx'
import { SelectionBlock, SelectionEdges } from './elements/linear-selection.tsx'
import { LinearTranslationRows } from './elements/linear-translations.tsx'
import { LinearIndex } from './linear-index.tsx'

interface SeqBlockProps {
  block: Block
  inputs: LinearInputs
}

export const SeqBlock = memo(function SeqBlock({ block, inputs }: SeqBlockProps) {
  const { frame } = block
  const { size, seqType, lineHeight, elementHeight } = inputs
  // Stands before the size check because React needs the same hooks in the same order at each
  // render.
  const surface = useSequenceSurface({ ref: block.id, viewer: 'LINEAR', start: frame.firstBase, end: frame.lastBase })
  if (size.width === 0 || size.height === 0) return null

  const zoomed = isZoomed(inputs)
  // An amino acid sequence gets no strand letters at any zoom.
  const showsLetters = zoomed && seqType !== 'aa'
  const rows = { frame, elementHeight }
  // Shared by two passes: the marks lie beneath the letters, and are drawn once more at the end,
  // on top of everything else in the block.
  const marks = { block, lineHeight, zoomed }
  const strand = { block, inputs }

  return (
    <svg
      {...surface}
      className="la-vz-seqblock"
      role="img"
      aria-label={block.seq}
      width={size.width}
      height={block.height}
    >
      {inputs.showIndex && <LinearIndex block={block} inputs={inputs} />}
      <SelectionBlock block={block} />
      <LinearPrimerRows {...rows} rows={block.forwardPrimerRows} />
      <LinearHighlights {...marks} />
      <SelectionEdges block={block} />
      <LinearSearchResults {...marks} />
      <LinearPrimerRows {...rows} rows={block.reversePrimerRows} />
      <LinearTranslationRows {...rows} rows={block.translationRows} seqType={seqType} />
      <LinearAnnotationRows {...rows} rows={block.annotationRows} />
      {showsLetters && <Strand {...strand} className="la-vz-seq" letters={block.seq} y={block.seqY} />}
      {showsLetters && inputs.showComplement && (
        <Strand {...strand} className="la-vz-comp-seq" letters={block.compSeq} y={block.compY} />
      )}
      <LinearCutSites block={block} lineHeight={lineHeight} width={size.width} />
      <g className="la-vz-click-catchers">
        <LinearSearchResults {...marks} />
        <LinearHighlights {...marks} />
      </g>
    </svg>
  )
})

function Strand({
  block,
  inputs,
  className,
  letters,
  y,
}: SeqBlockProps & { className: string; letters: string; y: number }) {
  const { bpColors, charWidth, lineHeight, seqFontSize } = inputs
  const bases = Array.from(letters, (letter, index) => {
    // The first key with a colour wins: the letter as written, then either case, then the base's
    // position. An "a" at index 3 of a block that begins at 100 tries "a", "A", "a" and 103.
    // Without a match the fill stays unset.
    const keys = [letter, letter.toUpperCase(), letter.toLowerCase(), block.frame.firstBase + index]
    // With a `charWidth` of 10, index 3 stands at x 32, a fifth into its cell.
    return { letter, x: charWidth * (index + 0.2), color: keys.map(key => bpColors[key]).find(Boolean) }
  })
  return (
    <text className={className} y={y + lineHeight / 2} fontSize={seqFontSize}>
      {bases.map(({ letter, x, color }) => (
        <tspan key={x} x={x} fill={color}>
          {letter}
        </tspan>
      ))}
    </text>
  )
}

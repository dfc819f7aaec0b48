/*
 * Draws translation rows: a chain of amino acids for each translation and, under it, a handle for
 * each named one. The two take different routes from the same row. Amino acids come from
 * codonParts, which finds both ends of a translation across the origin by itself, while handles
 * come from partsOfRow, one for each entry. Both register with the selection, the amino acids with
 * their translation as parent.
 */
import { useId } from 'react'
import { emphasisOnHover } from '../../layout/emphasis.ts'
import { borderColorByIndex, colorByIndex } from '../../layout/palette.ts'
import { useRegistration } from '../../selection/use-registration.ts'
import type { SeqType } from '../../sequence/alphabets.ts'
import { basesPerResidue, type MapTranslation } from '../../sequence/translation.ts'
import { type BlockFrame, partsOfRow, type Span } from '../block-frame.ts'
import type { Row } from '../blocks.ts'
import { type CodonPart, codonParts } from './codon-parts.ts'
import { aminoAcidOutline, handleName, handleOutline } from './outlines.ts'

interface TranslationPlace {
  frame: BlockFrame
  seqType: SeqType
  elementHeight: number
}

interface TranslationProps extends TranslationPlace {
  translation: MapTranslation
}

export function LinearTranslationRows({ rows, ...place }: TranslationPlace & { rows: Row<MapTranslation>[] }) {
  if (rows.length === 0) return null
  // The Set drops the second listing of a translation whose two ends lie in this block; without it
  // each of its amino acids would be drawn twice. Handles keep both listings, as each stands for
  // one part.
  return (
    <g className="la-vz-linear-translation">
      {rows.map(({ y, elements }) => (
        <g key={y} transform={`translate(0, ${y})`}>
          {[...new Set(elements)].map(translation => (
            <LinearTranslation key={translation.id} {...place} translation={translation} />
          ))}
          {partsOfRow(elements, place.frame)
            .filter(({ element }) => element.name)
            .map(({ key, element, part }) => (
              <TranslationHandle key={key} {...place} translation={element} span={part} />
            ))}
        </g>
      ))}
    </g>
  )
}

function LinearTranslation(props: TranslationProps) {
  // With three bases to a letter, MK* from 55 gives a block of 0-60 the parts M at 55-58 and K at
  // 58-60; the rest of K comes in the next block.
  return (
    <g className="la-vz-linear-aa-translation">
      {codonParts(props.translation, basesPerResidue(props.seqType), props.frame).map(part => (
        <AminoAcid key={part.start} {...props} part={part} />
      ))}
    </g>
  )
}

function AminoAcid({ translation, part, frame, seqType, elementHeight }: TranslationProps & { part: CodonPart }) {
  const id = useId()
  const { start, end, name, direction } = translation
  const parent = { ref: translation.id, type: 'TRANSLATION', viewer: 'LINEAR', start, end, name } as const
  // Registers the whole codon even if only a piece of it is drawn, so both pieces of a split codon
  // stand for the same range.
  useRegistration({ ref: id, type: 'AMINOACID', viewer: 'LINEAR', ...part.codon, parent })

  const { x, width } = frame.findXAndWidth(part.start, part.end)
  // Colours are picked by character code, so equal letters get equal colours.
  const code = part.letter.charCodeAt(0)
  // A nucleotide codon split into two bases and one carries its letter on the larger piece only.
  // In a protein every piece is lettered.
  return (
    <g transform={`translate(${x}, 0)`}>
      <path
        id={id}
        className="la-vz-amino-acid"
        d={aminoAcidOutline(width, elementHeight, direction)}
        fill={colorByIndex(code)}
        stroke={borderColorByIndex(code)}
      />
      {(seqType === 'aa' || part.end - part.start >= 2) && (
        <text id={id} className="la-vz-translation-amino-acid-label" x={width / 2} y={elementHeight / 2 + 1}>
          {part.letter}
        </text>
      )}
    </g>
  )
}

function TranslationHandle({ translation, span, elementHeight }: TranslationProps & { span: Span }) {
  const { id, name, start, end, color } = translation
  useRegistration({ ref: id, type: 'TRANSLATION_HANDLE', viewer: 'LINEAR', start, end, name })

  // The outline is given the shortened name, so its tab fits the text that is really shown; the
  // title keeps the full name.
  const shownName = handleName(name, span.width)
  return (
    <g transform={`translate(${span.x}, ${elementHeight})`} {...emphasisOnHover(id)}>
      <title>{name}</title>
      <path
        id={id}
        className={`${id} la-vz-translation-handle`}
        d={handleOutline(shownName, span.width, elementHeight)}
        fill={color}
        stroke={color}
      />
      <text id={id} className="la-vz-handle-label" x={10} y={elementHeight / 2 + 1}>
        {shownName}
      </text>
    </g>
  )
}

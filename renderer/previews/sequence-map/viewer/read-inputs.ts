/*
 * Turns loosely filled inputs into the complete records that the maps draw, supplying ids, names,
 * directions and colours where they are missing. The sequence has to be read first, because
 * annotations, highlights and translations are fitted to its length. No state is kept here, so the
 * caller decides when to read again and holds on to the last sequence itself.
 */
import { clamp } from '../../../../lib/pure/clamp.ts'
import { colorByIndex } from '../layout/palette.ts'
import { type MapElement, parseDirection, type Range, randomId, unwrap } from '../map-element.ts'
import { complementSeq, guessSeqType, type SeqType } from '../sequence/alphabets.ts'
import type { ElementInput, SequenceMapInputs } from './inputs.ts'

export interface HeldSequence {
  seq: string
  compSeq: string
  seqType: SeqType
  name: string
}

export function refuseUnparsedSources({ file, accession }: SequenceMapInputs): void {
  if (file || accession) throw new Error('The sequence map accepts parsed local sequences only')
}

/**
 * A given type wins over the guess, and a given complement over the computed one. Without a
 * sequence the name is dropped too.
 */
export function readSequence({ seq, compSeq, seqType: givenType, name = '' }: SequenceMapInputs): HeldSequence {
  if (!seq) return { seq: '', compSeq: '', seqType: 'dna', name: '' }
  const seqType = givenType ?? guessSeqType(seq)
  return { seq, seqType, name, compSeq: compSeq || complementSeq(seq, seqType).compSeq }
}

/** An input that becomes empty changes nothing: the last sequence stays on screen. */
export function isAnotherSequence(held: HeldSequence, inputs: SequenceMapInputs): boolean {
  return (['seq', 'name', 'seqType'] as const).some(field => inputs[field] && inputs[field] !== held[field])
}

/**
 * An annotation without an id gets a new random one on every call, so callers must keep the result
 * if ids are to stay stable.
 */
export function readAnnotations(annotations: readonly ElementInput[], seqLength: number): MapElement[] {
  return annotations.map((annotation, index) => ({
    ...ontoSequence(annotation, seqLength),
    id: annotation.id || randomId(),
    name: annotation.name ?? '',
    direction: parseDirection(annotation.direction),
    color: annotation.color || colorByIndex(index),
  }))
}

export function readHighlights(highlights: readonly ElementInput[], seqLength: number): MapElement[] {
  // The index keeps the ids apart when two highlights cover the same range.
  return highlights.map((highlight, index) => ({
    ...ontoSequence(highlight, seqLength),
    id: `highlight-${index}-${highlight.start}-${highlight.end}`,
    name: '',
    direction: 1,
    color: highlight.color,
  }))
}

/**
 * Positions pass through as given, without the wrapping that annotations get.
 */
export function readPrimers(primers: readonly ElementInput[]): MapElement[] {
  return primers.map(({ id, name = '', start, end, direction, color }, index) => ({
    id: id || `primer${name}${index}${start}${end}`,
    name,
    start,
    end,
    direction: parseDirection(direction),
    color: color || colorByIndex(index),
  }))
}

/** A protein is drawn as one translation of its own letters, whatever is given. */
export function readTranslations(translations: readonly ElementInput[], { seq, seqType }: HeldSequence): MapElement[] {
  const frames: readonly ElementInput[] = seqType === 'aa' ? [{ start: 0, end: seq.length }] : translations
  // Only a direction that reads as a number below zero gives -1. Zero, a missing direction and a
  // word all give 1.
  return frames.map(({ name = '', start, end, direction, color }, index) => ({
    id: `translation${name}${index}${start}${end}`,
    name,
    start: start % seq.length,
    end: seqType === 'aa' ? end : endOfWholeCodons({ start, end }, seq.length),
    direction: Number(direction) < 0 ? -1 : 1,
    color: color || colorByIndex(index),
  }))
}

/** Codons are counted along the frame, which may run across the origin. */
function endOfWholeCodons({ start, end }: Range, seqLength: number): number {
  // On 100 bases, a frame from 90 to 0 unwraps to 90-100 and spans 10, so one base is dropped and
  // the end becomes -1.
  const whole = end - ((unwrap(end, start, seqLength) - start) % 3)
  // That -1 lies before the origin and wraps to 99, which leaves the 9 bases of three codons.
  return whole < 0 ? whole + seqLength : whole
}

export function readZoom(zoom: SequenceMapInputs['zoom']): { circular: number; linear: number } {
  // NaN passes a plain typeof check, hence the second test.
  const level = (value: unknown, usual: number) =>
    typeof value === 'number' && !Number.isNaN(value) ? clamp(value, 0, 100) : usual
  return { circular: level(zoom?.circular, 0), linear: level(zoom?.linear, 50) }
}

/**
 * A start may equal the length, so the modulus is one larger. An end is wrapped only when it lies
 * beyond the length, as 100 % 100 would turn the end of the sequence into 0.
 */
function ontoSequence({ start, end }: Range, seqLength: number): Range {
  return { start: start % (seqLength + 1), end: end > seqLength ? end % seqLength : end }
}

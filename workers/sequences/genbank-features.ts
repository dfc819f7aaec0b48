/*
 * Reads the feature table of a GenBank header into annotations. splitFeatures cuts the table into
 * a type, a location and raw qualifier lines; parseQualifiers joins wrapped lines into values, and
 * parseSequenceLocation places the feature. Features past the limit are counted but not parsed.
 */
import type { SequenceAnnotation } from '../../common/files/index.ts'
import { parseSequenceLocation } from './parse-sequence-location.ts'
import { type Features, maxAnnotations } from './record-facts.ts'

interface FeatureText {
  type: string
  location: string
  qualifierLines: string[]
}

/**
 * In order of preference: a gene names the feature even if its note comes first in the file.
 */
const namingQualifiers = ['label', 'gene', 'ApEinfo_label', 'name', 'organism', 'locus_tag', 'note']

export function extractGenbankFeatures(header: string, length: number, circular: boolean): Features {
  const annotations: SequenceAnnotation[] = []
  let annotationCount = 0
  for (const { type, location, qualifierLines } of splitFeatures(header)) {
    const id = `feature-${annotationCount++}`
    if (annotationCount > maxAnnotations) continue
    const qualifiers = parseQualifiers(qualifierLines)
    // The default serves features with none of these qualifiers; an empty one, as in /label="",
    // falls back to the type below.
    const [name = 'Untitled Feature'] = namingQualifiers.flatMap(each => qualifiers.get(each) ?? [])
    const placement = parseSequenceLocation(location, length, circular)
    annotations.push({
      id,
      name: name || type,
      type,
      location,
      attributes: Object.fromEntries(qualifiers),
      ...placement,
    })
  }
  return { annotations, annotationCount }
}

function* splitFeatures(header: string): Generator<FeatureText> {
  const table = /(?:^|\n)FEATURES\b[^\n]*([\s\S]*)/.exec(header)?.[1] ?? ''
  let feature: FeatureText | undefined
  for (const [line] of table.matchAll(/[^\n]+/g)) {
    const text = line.trim()
    // A feature's key stands after exactly five spaces. Qualifiers and wrapped locations are
    // indented further and don't match.
    const [, type, location] = /^ {5}(\S+)\s+(\S.*)/s.exec(line) ?? []
    // A line at the margin, such as BASE COUNT or CONTIG, belongs to no feature.
    if (type || /^[A-Z]/.test(line)) {
      if (feature) yield feature
      // After a line at the margin there is no feature, so the lines that follow are dropped until
      // the next key.
      feature = type && location ? { type, location: location.trim(), qualifierLines: [] } : undefined
    } else if (feature?.qualifierLines.length || text.startsWith('/')) feature?.qualifierLines.push(text)
    else if (feature) feature.location += text
  }
  if (feature) yield feature
}

function parseQualifiers(lines: string[]): Map<string, string[]> {
  const qualifiers = new Map<string, string[]>()
  let values: string[] = []
  for (const line of lines) {
    const [, name, value = ''] = /^\/([^\s=/"]+)(?:=(.*))?$/s.exec(line) ?? []
    if (name) {
      // A repeated qualifier adds to the same list: /gene="lacZ" and /gene=007 give lacZ and 7. A
      // flag such as /pseudo gets an empty text.
      values = qualifiers.get(name) ?? []
      qualifiers.set(name, values)
      values.push(readValue(value))
    } else {
      // A line without a name continues the latest value, which is taken out and put back longer.
      values.push(continued(values.pop() ?? '', unquoted(line)))
    }
  }
  return qualifiers
}

/** A text is wrapped at a space, which the file leaves out; a sequence, which has none, between two letters. */
function continued(value: string, line: string): string {
  // "wrapped at" and "a space" get a space between them, MKL and AVT become MKLAVT.
  return value.includes(' ') ? `${value.trimEnd()} ${line}` : value + line
}

function readValue(written: string): string {
  // A bare number loses its leading zeros, but the lookahead keeps the last digit, so 000 gives 0.
  if (/^\d+$/.test(written)) return written.replace(/^0+(?=\d)/, '')
  // Stops at the first single quotation mark, or at the line's end if the value goes on.
  const [, quoted] = /^"((?:[^"]|"")*)/.exec(written) ?? []
  return (quoted === undefined ? written : unquoted(quoted)).replaceAll('\\', ' ')
}

/** Inside a quoted value, a quotation mark is written twice. */
function unquoted(text: string): string {
  // A doubled mark leaves one, a single mark leaves nothing.
  return text.replace(/"("?)/g, '$1')
}

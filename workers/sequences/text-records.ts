/*
 * Reads one FASTA or GenBank record line by line, feeding residues to the scan and returning the
 * facts around them. FASTA takes its kind from the file name; GenBank takes kind, length and
 * topology from its first line. GenBank features are extracted last, since they need the scanned
 * length.
 */
import type { IndexEntry } from './file-index.ts'
import { extractGenbankFeatures } from './genbank-features.ts'
import type { OpenFile } from './granted-file.ts'
import { readLinesBounded } from './read-lines-bounded.ts'
import { type DeclaredKind, maxHeaderBytes, type RecordFacts } from './record-facts.ts'
import type { ResidueScan } from './residue-scan.ts'

const kindsByExtension: [RegExp, DeclaredKind][] = [
  [/(^|\.)faa$/i, 'protein'],
  [/(^|\.)frn$/i, 'rna'],
  [/(^|\.)(fna|ffn)$/i, 'dna'],
]
/**
 * The first match wins, so a line with both "4 aa" and "DNA" is a protein.
 */
const kindsByLocus: [RegExp, DeclaredKind][] = [
  [/\baa\b/i, 'protein'],
  [/RNA/i, 'rna'],
  [/DNA/i, 'dna'],
]
const findKind = (kinds: [RegExp, DeclaredKind][], text: string) => kinds.find(([sign]) => sign.test(text))?.[1]

export function readFastaRecord(file: OpenFile, entry: IndexEntry, scan: ResidueScan, fileName: string): RecordFacts {
  for (const { text, mark } of readLinesBounded(file, entry, ['>', ';', '//'])) {
    if (mark === '//') break
    if (!mark) scan.feed(text)
  }
  const declaredKind = findKind(kindsByExtension, fileName)
  return { declaredKind, topology: 'unknown', annotations: [], annotationCount: 0, diagnostics: [] }
}

export function readGenbankRecord(file: OpenFile, entry: IndexEntry, scan: ResidueScan): RecordFacts {
  let header = ''
  let inSequence = false
  let inOriginLine = false
  for (const { text, lineStart, mark } of readLinesBounded(file, entry, ['ORIGIN', '//'])) {
    if (mark === '//') break
    // Decided only at a line's start, so the later pieces of a long ORIGIN line are left out with
    // the first. After that line, " 1 acgt" feeds ACGT, its number skipped.
    if (lineStart) inOriginLine = /^ORIGIN\b/.test(text)
    if (inOriginLine) inSequence = true
    else if (inSequence) scan.feed(text, { skipDigits: true })
    else if (header.length <= maxHeaderBytes) header += text
  }
  // The header takes one piece beyond the limit and then no more, so a greater length shows that
  // it must be cut.
  const isCut = header.length > maxHeaderBytes
  // Half a line could hold half a number, and put a feature in the wrong place.
  if (isCut) header = header.slice(0, header.lastIndexOf('\n', maxHeaderBytes - 1) + 1)
  const locus = parseLocusLine(header.split('\n', 1)[0] ?? '')
  return {
    ...locus,
    ...extractGenbankFeatures(header, scan.length, locus.topology === 'circular'),
    diagnostics: isCut ? ['注释头超过 2 MiB，部分注释未载入。'] : [],
  }
}

function parseLocusLine(line: string): Pick<RecordFacts, 'declaredKind' | 'declaredLength' | 'topology'> {
  // A plasmid's name, such as sgRNA-2, says nothing of its molecule.
  const [afterName = line, length] = /\s(\d+)\s+(?:bp|aa)\b.*/i.exec(line) ?? []
  const topology = (['circular', 'linear'] as const).find(word => new RegExp(`\\b${word}\\b`, 'i').test(afterName))
  return {
    declaredKind: findKind(kindsByLocus, afterName),
    declaredLength: Number(length) || undefined,
    topology: topology ?? 'unknown',
  }
}

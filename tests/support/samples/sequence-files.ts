/*
 * Writes sequence files in the FASTA, GenBank and SnapGene formats from plain strings, along with
 * repeatable random bases to fill them.
 */
import { seededRandom } from '../random.ts'

export function randomBases(count: number, seed = 1): string {
  const random = seededRandom(seed)
  // `charCodeAt` drops the fraction: 0.7 × 4 is 2.8, which picks index 2, a G.
  return Buffer.from(new Uint8Array(count).map(() => 'ACGT'.charCodeAt(random() * 4))).toString()
}

export const makeFasta = (header: string, residues: string) => `>${header}\n${residues.replace(/.{1,60}/g, '$&\n')}`

interface GenbankRecord {
  name?: string
  residues: string
  molecule?: string
  /** For each, its key and location, then its further lines. */
  features?: string[][]
}

export function makeGenbank({
  name = 'pTest',
  residues,
  molecule = 'DNA linear',
  features = [],
}: GenbankRecord): string {
  // Further lines are indented by 21 columns, the 5 before the key and its 16, so they line up
  // with the location.
  const table = features.map(([key = '', ...lines]) => `     ${key.padEnd(16)}${lines.join(`\n${' '.repeat(21)}`)}\n`)
  // Sixty bases a line in groups of ten, each line led by the number of its first base: 1, 61,
  // 121.
  const origin = residues
    .toLowerCase()
    .replace(/.{1,60}/g, (line, at) => `${String(at + 1).padStart(9)}${line.replace(/.{1,10}/g, ' $&')}\n`)
  const locus = `LOCUS       ${name} ${residues.length} bp ${molecule}`
  return `${locus}\nFEATURES             Location/Qualifiers\n${table.join('')}ORIGIN\n${origin}//\n`
}

type SnapgenePacket = [type: number, payload: string]

export const dnaPacket = (residues: string, circular = true): SnapgenePacket => [
  0,
  `${circular ? '\x01' : '\x00'}${residues}`,
]
export const featuresPacket = (features: string): SnapgenePacket => [10, `<Features>${features}</Features>`]

export function makeSnapgene(...packets: SnapgenePacket[]): Buffer {
  const all: SnapgenePacket[] = [[9, 'SnapGene\x00\x01\x00\x0f\x00\x13'], ...packets]
  return Buffer.concat(
    all.flatMap(([type, payload]) => {
      const header = Buffer.from([type, 0, 0, 0, 0])
      // The length counts bytes, not characters, since feature notes may hold Chinese text. A DNA
      // packet of 300 bases says 301 because of its leading flag byte.
      header.writeUInt32BE(Buffer.byteLength(payload), 1)
      return [header, Buffer.from(payload)]
    }),
  )
}

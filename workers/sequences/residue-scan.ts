import { type SequenceSearchReply, sequenceWindowLength } from '../../common/files/index.ts'
import { ExactSearch } from './exact-search.ts'
import { blockBytes } from './granted-file.ts'

const skipped = 0
const foreign = '?'.charCodeAt(0)

/** For each byte, the residue that it becomes. */
function residueTable(skippedCharacter: RegExp): Uint8Array {
  return new Uint8Array(256).fill(foreign).map((other, byte) => {
    const character = String.fromCharCode(byte)
    if (skippedCharacter.test(character)) return skipped
    return /[A-Za-z*]/.test(character) ? character.toUpperCase().charCodeAt(0) : other
  })
}

const plainTable = residueTable(/[\t-\r ]/)
const numberedTable = residueTable(/[\t-\r \d]/)

/** One pass over a record's residues. It keeps only a window of them, the letters that occur, and the matches. */
export class ResidueScan {
  length = 0
  window = ''
  private readonly seen = new Uint8Array(256)
  private readonly residues = Buffer.allocUnsafe(3 * blockBytes)
  private readonly search: ExactSearch

  constructor(
    readonly windowStart: number,
    query: string,
  ) {
    this.search = new ExactSearch(query.toUpperCase())
  }

  /** Each letter that occurs, once. Any character that is no residue appears as "?". */
  get letters(): string {
    return String.fromCharCode(...[...this.seen.keys()].filter(byte => byte !== skipped && this.seen[byte]))
  }

  /** `text` is at most a block long. */
  feed(text: string, { skipDigits = false } = {}): void {
    let size = this.residues.write(text)
    // The tables know only the white space of ASCII.
    if (size > text.length) size = this.residues.write(text.replace(/\s/g, ''))
    const count = keepResidues(this.residues, size, skipDigits ? numberedTable : plainTable, this.seen)
    const chunk = this.residues.subarray(0, count)
    const from = this.windowStart - this.length
    const to = from + sequenceWindowLength
    if (to > 0 && from < count) this.window += chunk.toString('latin1', Math.max(0, from), to)
    this.search.feed(chunk)
    this.length += count
  }

  matches(circular: boolean): SequenceSearchReply {
    return this.search.finish(circular)
  }
}

/** In place; returns how many there are. Every character of a record passes here, so it is one loop with one table. */
function keepResidues(bytes: Uint8Array, size: number, table: Uint8Array, seen: Uint8Array): number {
  let count = 0
  for (let index = 0; index < size; index++) {
    const residue = table[bytes[index] as number] as number
    if (residue === skipped) continue
    bytes[count++] = residue
    seen[residue] = 1
  }
  return count
}

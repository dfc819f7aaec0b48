import { type SequenceSearchReply, sequenceWindowLength } from '../../common/files/index.ts'
import { ExactSearch } from './exact-search.ts'
import { blockBytes } from './granted-file.ts'

const skipped = 0
const foreign = '?'.charCodeAt(0)

/** For each UTF-16 unit, the byte that it becomes. */
function residueTable(skippedCharacter: RegExp): Uint8Array {
  const table = new Uint8Array(0x10000).fill(foreign)
  const everyUnit = new TextDecoder('utf-16le').decode(new Uint16Array(0x10000).map((_, unit) => unit))
  for (const [character] of everyUnit.matchAll(skippedCharacter)) table[character.charCodeAt(0)] = skipped
  for (const [letter] of everyUnit.matchAll(/[A-Za-z*]/g))
    table[letter.charCodeAt(0)] = letter.toUpperCase().charCodeAt(0)
  return table
}

const plainTable = residueTable(/\s/g)
const numberedTable = residueTable(/[\s\d]/g)

/** One pass over a record's residues. It keeps only a window of them, the letters that occur, and the matches. */
export class ResidueScan {
  length = 0
  window = ''
  private readonly seen = new Uint8Array(256)
  private readonly residues = Buffer.allocUnsafe(blockBytes)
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
    const count = copyResidues(text, skipDigits ? numberedTable : plainTable, this.residues, this.seen)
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

/** Every character of a record passes here, so it is one loop with one table. */
function copyResidues(text: string, table: Uint8Array, target: Uint8Array, seen: Uint8Array): number {
  let count = 0
  for (let index = 0; index < text.length; index++) {
    const residue = table[text.charCodeAt(index)] as number
    if (residue === skipped) continue
    target[count++] = residue
    seen[residue] = 1
  }
  return count
}

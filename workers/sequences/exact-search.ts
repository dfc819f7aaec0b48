import type { SequenceSearchReply } from '../../common/files/index.ts'

const maxMatches = 1000
const longestShortQuery = 32

type Find = (text: string, from: number) => number

/** In a text of four letters `indexOf` can skip little unless the query is long, and a pattern is twice as fast. */
function finderOf(query: string): Find {
  if (query.length > longestShortQuery) return (text, from) => text.indexOf(query, from)
  // Without the group the engine would take it for plain text, and use `indexOf` after all.
  const pattern = new RegExp(`(?:${query.replaceAll('*', '[*]')})`, 'g')
  return (text, from) => {
    pattern.lastIndex = from
    return pattern.exec(text)?.index ?? -1
  }
}

/** Finds every occurrence of a query, overlapping ones included, in residues that arrive in chunks. */
export class ExactSearch {
  private readonly found: number[] = []
  private length = 0
  /** The first and the last residues so far, each one short of the query: too few to hold a match alone. */
  private head = ''
  private carry = ''
  private readonly find: Find

  /** `query` holds only capitals and "*". */
  constructor(private readonly query: string) {
    this.find = finderOf(query)
  }

  feed(chunk: Buffer): void {
    if (!this.query || this.found.length > maxMatches) return
    const overlap = this.query.length - 1
    const residues = chunk.toString('latin1')
    this.head += residues.slice(0, overlap - this.head.length)
    const text = this.carry + residues
    this.collect(text)
    this.carry = text.slice(Math.max(0, text.length - overlap))
    this.length += chunk.length
  }

  finish(circular: boolean): SequenceSearchReply {
    if (circular && this.query && this.query.length <= this.length) this.collect(this.carry + this.head)
    return { matches: this.found.slice(0, maxMatches), truncated: this.found.length > maxMatches }
  }

  /** `text` begins with the carry. */
  private collect(text: string): void {
    const start = this.length - this.carry.length
    for (let at = this.find(text, 0); at >= 0 && this.found.length <= maxMatches; at = this.find(text, at + 1)) {
      this.found.push(start + at)
    }
  }
}

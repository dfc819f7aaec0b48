const lineFeed = 0x0a
const headBytes = 256

export type Line = { text: string } | { tooLong: true; head: string }

/** Cuts bytes into lines before decoding them, so that a character may span two chunks. */
export class LineSplitter {
  private chunks: Buffer[] = []
  private sizeBytes = 0
  /** All that is kept of a line over the limit. */
  private head: string | undefined

  constructor(private readonly limitBytes: number) {}

  *push(chunk: Buffer): Generator<Line> {
    let start = 0
    for (let end = chunk.indexOf(lineFeed); end !== -1; end = chunk.indexOf(lineFeed, start)) {
      this.keep(chunk.subarray(start, end))
      yield this.takeLine()
      start = end + 1
    }
    this.keep(chunk.subarray(start))
  }

  private keep(piece: Buffer): void {
    if (this.head !== undefined) return
    this.chunks.push(piece)
    this.sizeBytes += piece.length
    if (this.sizeBytes <= this.limitBytes) return
    this.head = Buffer.concat(this.chunks, Math.min(headBytes, this.sizeBytes)).toString()
    this.chunks = []
  }

  private takeLine(): Line {
    const { head, chunks } = this
    this.chunks = []
    this.sizeBytes = 0
    this.head = undefined
    return head === undefined ? { text: Buffer.concat(chunks).toString() } : { tooLong: true, head }
  }
}

import { GiB } from '../../lib/pure/sizes.ts'

/** The bytes that have come ahead of a message's text. */
export class BytesAhead {
  private parts: Uint8Array[] = []
  /** The end of an array whose pieces are still coming. */
  private unfilled = new Uint8Array()

  /** Makes one array of the coming pieces. */
  expectPieces(size: number): void {
    // Only a page that has tampered with its own numbers gives another size.
    this.unfilled = new Uint8Array(size > 0 && size <= GiB ? size : 0)
    this.parts.push(this.unfilled)
  }

  add(bytes: Uint8Array): void {
    if (this.unfilled.length === 0) {
      this.parts.push(bytes)
      return
    }
    this.unfilled.set(bytes.subarray(0, this.unfilled.length))
    this.unfilled = this.unfilled.subarray(bytes.length)
  }

  /** Leaves out an array that isn't whole, so that its message can't be read. */
  take(): Uint8Array[] {
    const parts = this.unfilled.length === 0 ? this.parts : this.parts.slice(0, -1)
    this.parts = []
    this.unfilled = new Uint8Array()
    return parts
  }
}

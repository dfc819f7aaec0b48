/*
 * Decodes a buffer by walking a signature, with one position that moves forward through it.
 * `readAll` splits the signature and reads type after type; structures and dictionary entries call
 * it again for what their brackets hold. Padding is counted from the buffer's start, so the buffer
 * must begin at a multiple of 8 within its message.
 */
import { alignmentOf, splitSignature } from './types.ts'

/** Reads D-Bus values, little end first. Structures become arrays, dictionaries objects, and variants their value. */
export class ValueReader {
  private at = 0

  constructor(private readonly bytes: Buffer) {}

  readAll(signature: string): unknown[] {
    return splitSignature(signature).map(type => this.read(type))
  }

  private read(type: string): unknown {
    this.align(type)
    switch (type.charAt(0)) {
      case 'y':
        return this.take(1).readUInt8()
      case 'b':
        return this.take(4).readUInt32LE() !== 0
      case 'i':
        return this.take(4).readInt32LE()
      case 'u':
        return this.take(4).readUInt32LE()
      case 's':
      case 'o':
        return this.readText('u')
      case 'g':
        return this.readText('y')
      case 'v':
        return this.read(this.readText('y'))
      case '(':
      case '{':
        return this.readAll(type.slice(1, -1))
      case 'a':
        return this.readArray(type.slice(1))
      default:
        // Numbers of other sizes, which nothing here needs. Each is as long as its alignment.
        return this.take(alignmentOf(type))
    }
  }

  private readText(lengthType: 'u' | 'y'): string {
    const length = Number(this.read(lengthType))
    // The length leaves out the closing NUL, which is skipped here but kept out of the text.
    return this.take(length + 1).toString('utf8', 0, length)
  }

  private readArray(itemType: string): unknown {
    const byteCount = Number(this.read('u'))
    // The byte count doesn't include the padding before the first item, so the end is reckoned
    // after this step. Even an empty array has that padding.
    this.align(itemType)
    if (itemType === 'y') return this.take(byteCount)
    const end = this.at + byteCount
    const items: unknown[] = []
    while (this.at < end) items.push(this.read(itemType))
    return itemType.startsWith('{') ? Object.fromEntries(items as [string, unknown][]) : items
  }

  private align(type: string): void {
    // Gives the distance to the next multiple, as alignments are powers of two: at 5 with
    // alignment 8 it adds 3, at 8 nothing.
    this.at += -this.at & (alignmentOf(type) - 1)
  }

  private take(length: number): Buffer {
    this.at += length
    return this.bytes.subarray(this.at - length, this.at)
  }
}

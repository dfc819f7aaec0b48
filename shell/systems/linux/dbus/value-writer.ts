/*
 * Encodes values by walking a signature, and collects the pieces in a list that `bytes` joins.
 * Each value is padded according to the total length so far, so a writer has to start at a
 * multiple of 8 within the message. Arrays reserve room for their size and fill it in once their
 * items are written, so `bytes` is read only after `writeAll` returns.
 */
import { alignmentOf, splitSignature, type Variant } from './types.ts'

/** Writes D-Bus values, little end first. Structures are given as arrays and dictionaries as objects. */
export class ValueWriter {
  private readonly chunks: Uint8Array[] = []
  private length = 0

  get bytes(): Buffer {
    return Buffer.concat(this.chunks)
  }

  writeAll(signature: string, values: readonly unknown[]): this {
    for (const [index, type] of splitSignature(signature).entries()) this.write(type, values[index])
    return this
  }

  align(alignment: number): this {
    this.append(Buffer.alloc(-this.length & (alignment - 1)))
    return this
  }

  private write(type: string, value: unknown): void {
    this.align(alignmentOf(type))
    switch (type.charAt(0)) {
      case 'y':
        this.append(Uint8Array.of(Number(value)))
        break
      case 'b':
      case 'i':
      case 'u':
        // The shift gives a negative number its two's complement, so -1 is written as 0xffffffff;
        // `true` becomes 1.
        this.append(Buffer.alloc(4)).writeUInt32LE(Number(value) >>> 0)
        break
      case 's':
      case 'o':
        this.writeText('u', String(value))
        break
      case 'g':
        this.writeText('y', String(value))
        break
      case 'v':
        this.writeVariant(value as Variant)
        break
      case '(':
      case '{':
        this.writeAll(type.slice(1, -1), value as unknown[])
        break
      case 'a':
        this.writeArray(type.slice(1), value as object)
        break
      default:
        throw new TypeError(`The D-Bus type ${type} isn't supported`)
    }
  }

  private writeText(lengthType: 'u' | 'y', text: string): void {
    // Counts bytes, not characters, and leaves out the NUL: `é` has length 2.
    this.write(lengthType, Buffer.byteLength(text))
    this.append(Buffer.from(`${text}\0`))
  }

  private writeVariant({ signature, value }: Variant): void {
    this.write('g', signature)
    this.write(signature, value)
  }

  private writeArray(itemType: string, items: object): void {
    // `append` returns the very buffer it stored, so writing into it later changes the output.
    const byteCount = this.append(Buffer.alloc(4))
    const start = this.align(alignmentOf(itemType)).length
    if (items instanceof Uint8Array) this.append(items)
    else {
      // An object's entries are pairs of key and value, which is the shape that a `{sv}` item is
      // written from.
      for (const item of Array.isArray(items) ? items : Object.entries(items)) this.write(itemType, item)
    }
    // Padding before the first item isn't counted, but padding between items is. The `as` array
    // `['a']` gives 6: four bytes of length, the letter and the NUL.
    byteCount.writeUInt32LE(this.length - start)
  }

  private append<Chunk extends Uint8Array>(chunk: Chunk): Chunk {
    this.chunks.push(chunk)
    this.length += chunk.length
    return chunk
  }
}

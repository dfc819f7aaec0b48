import type { Readable } from 'node:stream'

/** Reads a stream in pieces of known length, for one caller at a time. */
export class ByteReader {
  private readonly chunks: AsyncIterator<Buffer>
  private rest = Buffer.alloc(0)

  constructor(stream: Readable) {
    this.chunks = stream[Symbol.asyncIterator]()
  }

  async read(length: number): Promise<Buffer> {
    while (this.rest.length < length) {
      const { done, value } = await this.chunks.next()
      if (done) throw new Error('The connection has closed')
      this.rest = Buffer.concat([this.rest, value])
    }
    const piece = this.rest.subarray(0, length)
    this.rest = this.rest.subarray(length)
    return piece
  }
}

export class TooLargeError extends Error {
  override readonly name = 'TooLargeError'

  constructor(readonly limitBytes: number) {
    super(`More than ${limitBytes} bytes`)
  }
}

/** Reads a file stream, a response body or the like to its end. One byte too many ends the source and throws. */
export async function readBounded(source: AsyncIterable<Uint8Array>, limitBytes: number): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of source) {
    size += chunk.byteLength
    if (size > limitBytes) throw new TooLargeError(limitBytes)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks, size)
}

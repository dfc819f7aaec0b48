const headerMark = '>'.charCodeAt(0)
const skipped = Buffer.from('\ufeff \t\r\n')

export class NotFastaError extends Error {
  override readonly name = 'NotFastaError'

  constructor(fileName: string) {
    super(`${fileName} 不是 FASTA：第一行应是以“>”开头的序列名称。`)
  }
}

/**
 * An input from its first header on. MAFFT and CD-HIT report success whatever they are given: without a header their
 * result is empty, and after a byte order mark, as editors on Windows write it, it lacks the first sequence.
 */
export async function* fromFirstHeader(chunks: AsyncIterable<Buffer> | Buffer[], fileName: string) {
  let hasBegun = false
  for await (const chunk of chunks) {
    const start: number = hasBegun ? 0 : chunk.findIndex(byte => !skipped.includes(byte))
    if (start < 0) continue
    if (!hasBegun && chunk[start] !== headerMark) break
    hasBegun = true
    yield chunk.subarray(start)
  }
  if (!hasBegun) throw new NotFastaError(fileName)
}

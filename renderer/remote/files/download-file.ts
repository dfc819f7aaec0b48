/*
 * Collects a file through a query function that the caller supplies. Each answer names the next
 * offset, and null ends the reading. The chunks stay in memory until then, so a failure halfway
 * yields no partial file.
 */
import type { FileChunk, RemoteQuery } from '../../../common/remote/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'

export type AskComputer = <Answer>(query: RemoteQuery) => Promise<Answer>

const maxDownloadBytes = 40 * MiB

/** Reads a whole file of the project, chunk by chunk and all of one version. */
export async function downloadFile(ask: AskComputer, path: string): Promise<Blob> {
  const chunks: Uint8Array<ArrayBuffer>[] = []
  let version: string | undefined
  for (let offset = 0; ; ) {
    // The first query leaves the version open; later ones ask for the version that the first
    // answer named.
    const chunk = await ask<FileChunk>({ kind: 'files.chunk', path, offset, version })
    if (chunk.size > maxDownloadBytes) throw new Error('单次下载最多 40 MiB，请拆分文件后下载。')
    version ??= chunk.version
    if (chunk.version !== version) throw new Error('文件已变化，请重新下载。')
    chunks.push(bytesOf(chunk.bytes))
    if (chunk.next_offset === null) return new Blob(chunks)
    // An offset that doesn't grow, such as 4 after 4, would loop forever.
    if (!(chunk.next_offset > offset)) throw new Error('下载分页异常')
    offset = chunk.next_offset
  }
}

function bytesOf(base64: string): Uint8Array<ArrayBuffer> {
  const text = atob(base64)
  const bytes = new Uint8Array(text.length)
  for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index)
  return bytes
}

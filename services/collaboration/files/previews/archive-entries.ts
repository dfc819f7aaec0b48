import { isUtf8 } from 'node:buffer'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createReadStream } from 'node:fs'
import { pipeline, Readable } from 'node:stream'
import { createGunzip } from 'node:zlib'
import { mib } from '../../../http/request.ts'
import { findOnPath } from './find-on-path.ts'

export interface ArchiveEntry {
  path: string
  kind: string
  size_bytes: number | null
  encrypted: boolean
}

/** A small archive can unpack to more than anybody will wait for. */
const mostUnpackedBytes = 1024 * mib

const unpackers: Record<string, string> = { bz2: 'bzip2', xz: 'xz' }

export function canUnpack(packing: string): boolean {
  const program = unpackers[packing]
  return program === undefined || findOnPath(program) !== undefined
}

export async function* zipEntries(file: string): AsyncGenerator<ArchiveEntry> {
  const { default: yauzl } = await import('yauzl')
  // Left to decode the names, the library would stop at the first one that leaves the folder.
  const zip = await yauzl.openPromise(file, { decodeStrings: false })
  for await (const entry of zip.eachEntry()) {
    const path = zipName(entry.fileNameRaw)
    const isFolder = path.endsWith('/')
    const size_bytes = isFolder ? null : entry.uncompressedSize
    yield { path, kind: isFolder ? 'directory' : 'file', size_bytes, encrypted: entry.isEncrypted() }
  }
}

/** Few programs say which encoding they used. Chinese Windows writes its own. */
function zipName(bytes: Buffer): string {
  return new TextDecoder(isUtf8(bytes) ? 'utf-8' : 'gb18030').decode(bytes)
}

export async function* tarEntries(file: string, packing: string): AsyncGenerator<ArchiveEntry | null> {
  const { extract } = await import('tar-stream')
  const archive = extract()
  const source = Readable.from(unpack(file, packing))
  source.on('error', error => archive.destroy(error)).pipe(archive as unknown as NodeJS.WritableStream)
  try {
    let unpackedBytes = 0
    for await (const entry of archive) {
      const { name, type, size } = entry.header
      yield { path: name, kind: type, size_bytes: type === 'file' ? size : null, encrypted: false }
      unpackedBytes += size
      if (unpackedBytes > mostUnpackedBytes) return yield null
      entry.resume()
    }
  } finally {
    source.destroy()
  }
}

/** One compressed file, such as `reads.fastq.gz`. Its size shows only by unpacking it. */
export async function* packedFileEntries(file: string, name: string, packing: string): AsyncGenerator<ArchiveEntry> {
  let size = 0
  for await (const chunk of unpack(file, packing)) {
    size += chunk.length
    if (size > mostUnpackedBytes) break
  }
  const size_bytes = size > mostUnpackedBytes ? null : size
  yield { path: name.slice(0, name.lastIndexOf('.')), kind: 'file', size_bytes, encrypted: false }
}

async function* unpack(file: string, packing: string): AsyncGenerator<Buffer> {
  const program = unpackers[packing]
  if (program) return yield* outputOf(program, ['-dc', file])
  const source = createReadStream(file)
  // A failure reaches the reader through the last stream.
  yield* packing === 'gz' ? pipeline(source, createGunzip(), () => {}) : source
}

async function* outputOf(program: string, args: string[]): AsyncGenerator<Buffer> {
  const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'ignore'] })
  await once(child, 'spawn')
  const closed = once(child, 'close')
  try {
    yield* child.stdout
    const [status] = await closed
    if (status !== 0) throw new Error(`${program} ended with status ${status}`)
  } finally {
    child.kill()
  }
}

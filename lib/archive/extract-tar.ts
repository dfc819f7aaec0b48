import { createReadStream } from 'node:fs'
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline, type Readable } from 'node:stream'
import { createGunzip } from 'node:zlib'
import { MiB } from '../pure/sizes.ts'
import { ArchiveListing, type ArchiveRules } from './archive-listing.ts'

export interface TarSource {
  path: string
  gzip: boolean
}

/** Unpacks into an empty folder, but only after a first reading has found every entry safe. Times are not restored. */
export async function extractTar(source: TarSource, destination: string, rules: ArchiveRules, signal?: AbortSignal) {
  for await (const { entry } of checkedEntries(source, rules, signal)) entry.resume()

  const folders = new Set<string>()
  const ensureFolder = async (folder: string) => {
    if (!folders.has(folder)) await mkdir(folder, { recursive: true })
    folders.add(folder)
  }
  const links = new Map<string, string>()
  for await (const { path, entry } of checkedEntries(source, rules, signal)) {
    const { type, mode, linkname } = entry.header
    const place = join(destination, path)
    await ensureFolder(type === 'directory' ? place : dirname(place))
    if (type === 'symlink') links.set(place, linkname)
    if (type === 'file') await writeFile(place, entry as AsyncIterable<Buffer>, { flag: 'wx', mode: mode & 0o777 })
    else entry.resume()
  }
  // Links come last, so that nothing is written through one even if the file has changed between the readings.
  for (const [place, target] of links) await symlink(target, place)
}

async function* checkedEntries({ path, gzip }: TarSource, rules: ArchiveRules, signal?: AbortSignal) {
  const { extract } = await import('tar-stream')
  const entries = extract()
  const listing = new ArchiveListing(rules)
  const file = createReadStream(path, { highWaterMark: MiB, signal })
  // A failure reaches the reader through the last stream.
  const bytes: Readable = gzip ? pipeline(file, createGunzip({ chunkSize: MiB / 4 }), () => {}) : file
  bytes.on('error', error => entries.destroy(error)).pipe(entries as unknown as NodeJS.WritableStream)
  try {
    for await (const entry of entries) {
      signal?.throwIfAborted()
      yield { path: listing.add(entry.header), entry }
    }
    listing.finish()
  } finally {
    file.destroy()
    bytes.destroy()
  }
}

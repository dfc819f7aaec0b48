import { mib } from '../../../http/request.ts'
import { type ArchiveEntry, canUnpack, packedFileEntries, tarEntries, zipEntries } from './archive-entries.ts'

export const archiveListingType = 'application/vnd.virelo.archive-preview+json'

type ArchiveFormat = (typeof formats)[number][1]

const mostEntries = 2000
/** The window reads no more than 2 MiB of a listing. */
const largestListingBytes = mib

const formats = [
  [/\.zip$/i, 'zip'],
  [/\.tar$/i, 'tar'],
  [/\.(tar\.gz|tgz)$/i, 'tar.gz'],
  [/\.(tar\.bz2|tbz2?)$/i, 'tar.bz2'],
  [/\.(tar\.xz|txz)$/i, 'tar.xz'],
  [/\.gz$/i, 'gz'],
  [/\.bz2$/i, 'bz2'],
  [/\.xz$/i, 'xz'],
] as const

/** Nothing, too, for a format whose program isn't installed. */
export function findArchiveFormat(name: string): ArchiveFormat | undefined {
  const format = formats.find(([pattern]) => pattern.test(name))?.[1]
  return format && canUnpack(packingOf(format)) ? format : undefined
}

/** Lists what an archive holds. Nothing is unpacked to the disk. */
export async function listArchive(file: string, name: string, format: ArchiveFormat): Promise<Uint8Array> {
  const entries: object[] = []
  let listedBytes = 0
  let truncated = false
  for await (const found of entriesOf(file, name, format)) {
    const entry = found && { ...found, unsafe_path: leavesFolder(found.path) }
    listedBytes += Buffer.byteLength(JSON.stringify(entry))
    truncated = !entry || entries.length === mostEntries || listedBytes > largestListingBytes
    if (!entry || truncated) break
    entries.push(entry)
  }
  const counts = { scanned_entries: entries.length, total_entries: truncated ? undefined : entries.length, truncated }
  const head = { schema_version: 'virelo.collaboration-file-preview/v1', kind: 'archive', archive_format: format }
  return Buffer.from(JSON.stringify({ ...head, ...counts, entries }))
}

/** A null ends the entries early: reading on would cost too much. */
function entriesOf(file: string, name: string, format: ArchiveFormat): AsyncIterable<ArchiveEntry | null> {
  if (format === 'zip') return zipEntries(file)
  const packing = packingOf(format)
  return format.startsWith('tar') ? tarEntries(file, packing) : packedFileEntries(file, name, packing)
}

function packingOf(format: ArchiveFormat): string {
  return format.replace('tar.', '')
}

function leavesFolder(path: string): boolean {
  return /^([\\/]|[a-z]:)/i.test(path) || path.split(/[\\/]/).includes('..')
}

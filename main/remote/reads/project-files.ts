/*
 * Answers remote queries about a project's files: a folder listing, one slice of a file, or a
 * whole file with its preview. Paths are resolved through a ProjectFiles bound to the scoped
 * roots, then a single handle serves the status, the bytes and a second status. Both kinds of read
 * go through readUnchanged, which refuses the bytes if the file's stamp moved meanwhile.
 */
import type { Stats } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { basename } from 'node:path'
import { sequenceFormatOf } from '../../../common/files/index.ts'
import { type FileChunk, maxRemoteEditBytes, type RemoteQuery } from '../../../common/remote/index.ts'
import { openWithoutFollowing } from '../../../lib/files/read-bounded.ts'
import { isIntegerBetween } from '../../../lib/pure/records.ts'
import { KiB, MiB } from '../../../lib/pure/sizes.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { buildPreviewFile, diskStampOf, hasUtf16Mark, ProjectFiles, withEntry } from '../../files/index.ts'
import type { ScopedProject } from '../workspace/remote-access.ts'

export const sliceBytes = 256 * KiB
const wholeFileLimitBytes = MiB

/** Bound to the real folder that passed the scope's check, whatever the project's own path leads to by now. */
export function projectFilesOf({ project, roots }: ScopedProject): ProjectFiles {
  return new ProjectFiles({
    readProject(projectId) {
      if (projectId !== project.id) throw new Error('CLOUD_PROJECT_SCOPE')
      return { roots: roots.map(path => ({ path })) }
    },
  })
}

export async function queryProjectFiles(scoped: ScopedProject, query: RemoteQuery): Promise<object> {
  const { kind, path = '', offset } = query
  const files = projectFilesOf(scoped)
  const projectId = scoped.project.id
  if (kind === 'files.list') return files.action({ kind: 'list', projectId, path, offset })
  if (kind !== 'files.chunk' && kind !== 'files.read') throw new Error('CLOUD_QUERY_UNSUPPORTED')

  const file = await withEntry(await files.path(projectId, path), openWithoutFollowing)
  try {
    const status = await file.stat()
    if (!status.isFile()) throw new Error('CLOUD_FILE_NOT_REGULAR')
    // The await matters: a bare return would run the finally block and close the handle while the
    // read is still going.
    return await (kind === 'files.chunk' ? readChunk(file, status, query) : readWhole(file, status, path))
  } finally {
    await file.close()
  }
}

async function readChunk(file: FileHandle, status: Stats, { offset, version }: RemoteQuery): Promise<FileChunk> {
  const { size } = status
  const stamp = diskStampOf(status)
  // A caller without a version takes the file as it is; one that sends back the stamp of an
  // earlier slice gets an error if the file has changed since.
  if ((version ?? stamp) !== stamp) throw fileChanged()
  if (!isIntegerBetween(offset, 0, size)) throw new Error('CLOUD_FILE_OFFSET')
  // A file of 262,147 bytes gives 0 to 262,144, then the last 3 bytes with a next_offset of null.
  // A full slice is no multiple of 3 bytes, so its base64 ends in padding and has to be decoded
  // before slices are joined.
  const end = Math.min(size, offset + sliceBytes)
  const bytes = await readUnchanged(file, status, offset, end)
  return { bytes: bytes.toString('base64'), version: stamp, size, next_offset: end < size ? end : null }
}

async function readWhole(file: FileHandle, status: Stats, path: string) {
  const { size } = status
  const name = basename(path)
  const diskStamp = diskStampOf(status)
  // Above 1 MiB nothing is read, so the version is the disk stamp here, while a smaller file gets
  // the hash of its bytes.
  if (size > wholeFileLimitBytes)
    return { path, name, size, kind: 'binary', text: '', version: diskStamp, editable: false }
  const bytes = await readUnchanged(file, status, 0, size)
  const preview = buildPreviewFile(name, bytes, path)
  const isText = (preview.kind === 'text' || preview.kind === 'csv') && !sequenceFormatOf(name) && !hasUtf16Mark(bytes)
  return { ...preview, version: sha256Hex(bytes), diskStamp, editable: isText && size <= maxRemoteEditBytes }
}

async function readUnchanged(file: FileHandle, status: Stats, start: number, end: number): Promise<Buffer> {
  const bytes = Buffer.alloc(end - start)
  const { bytesRead } = await file.read(bytes, 0, bytes.length, start)
  // A file that shrank gives fewer bytes than asked for, and the rest of the buffer would be
  // zeros.
  if (bytesRead < bytes.length || diskStampOf(await file.stat()) !== diskStampOf(status)) throw fileChanged()
  return bytes
}

const fileChanged = () => new Error('CLOUD_FILE_CHANGED')

/*
 * Uploads one local file as a new node or as a new version of an existing one. `uploadFile`
 * refuses links and special files and leases the source, then `hashAndSend` reads the file once
 * for its digest and picks a route by size. Smaller files go out whole through `uploadWhole`,
 * larger ones through `uploadInParts`. Hashing and sending share one open handle, so both read the
 * same file even if its path is replaced.
 */
import type { Stats } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { basename } from 'node:path'
import { DesktopError } from '../../../../common/errors/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import type { Answer, DriveSession } from '../drive-session.ts'
import { olderPartSize } from '../older-journals.ts'
import { digestChunks, readChunks } from '../upload/file-chunks.ts'
import { completionPath, idsOf, isActive, subjectOf } from '../upload/upload-protocol.ts'
import { fileChanged, sourceStamp, withSourceFile } from '../upload/upload-source.ts'
import { type DirectUpload, type DirectUploadDependencies, type OpenUpload, putRange } from './direct-upload.ts'
import { changedBetweenParts, uploadInParts } from './upload-in-parts.ts'

export const notAFile = () => new DesktopError('CLOUD_FILE_SIZE', '请选择有效的普通文件。')
export const linkRefused = () => new DesktopError('CLOUD_SYMLINK', '云盘保存不会跟随符号链接。')

/** Returns the saved node, or for a new version the service's whole answer. */
export async function uploadFile(upload: DirectUpload, dependencies: DirectUploadDependencies): Promise<Answer> {
  const { path, parentId, operationId } = upload
  const status = await lstat(path)
  if (status.isSymbolicLink()) throw linkRefused()
  if (!status.isFile()) throw notAFile()
  const lease = await dependencies.cache.leaseUploadSource(path, JSON.stringify([path, parentId]))
  // A large file or one with a caller's operation id can be continued after a failure, so its
  // source is still wanted then. Success clears this, and any other upload starts over anyway.
  let needsSourceAgain = status.size >= olderPartSize || operationId !== undefined
  try {
    const saved = await hashAndSend(upload, status, dependencies)
    needsSourceAgain = false
    dependencies.onUploaded()
    return saved
  } finally {
    await lease?.finish(!needsSourceAgain)
  }
}

function hashAndSend(upload: DirectUpload, status: Stats, dependencies: DirectUploadDependencies): Promise<Answer> {
  const { path, name = basename(path), expectedMd5 } = upload
  const { session } = dependencies
  const { size } = status
  const stamp = sourceStamp(status)
  // A file of exactly `olderPartSize` goes in parts; one byte less goes whole.
  const inParts = size >= olderPartSize
  const changed = inParts ? changedBetweenParts : '本地文件已变化，请重新选择。'
  const send = async (file: OpenUpload['file']) => {
    const chunks = readChunks(file, { start: 0, sizeBytes: size }, session.check)
    const { digest, parts, sizeBytes } = await digestChunks(chunks, inParts ? olderPartSize : undefined)
    // Catches a file that grew, shrank or was replaced while being hashed. With `expectedMd5`, as
    // in a folder save, the content must also still be what was planned; without it the last
    // comparison is always true.
    const isSame = sizeBytes === size && sourceStamp(await lstat(path)) === stamp && digest === (expectedMd5 ?? digest)
    if (!isSame) throw fileChanged(changed)
    // `name` follows the spread, so the default from the path isn't overwritten by an undefined
    // one.
    const opened = { ...upload, file, name, size, digest, parts }
    return inParts ? uploadInParts(opened, dependencies) : uploadWhole(opened, session)
  }
  return withSourceFile(path, stamp, send, changed)
}

async function uploadWhole(upload: OpenUpload, session: DriveSession): Promise<Answer> {
  const { file, name, size, digest, parentId, versionNodeId, expectedVersionId, operationId } = upload
  const content = { operation_id: operationId ?? newId(), size_bytes: size, content_md5: digest }
  const ticket = await (versionNodeId
    ? session.post(`/v1/drive/nodes/${versionNodeId}/versions`, { ...content, expected_version_id: expectedVersionId })
    : session.post('/v1/drive/uploads', { ...content, parent_id: parentId, name }))
  const subject = subjectOf(ticket, upload)
  // The service already has this operation's content, so no bytes are sent. An inactive node here
  // is an error, not a reason to upload again.
  if (ticket.already_complete) {
    if (isActive(subject)) return versionNodeId ? ticket : subject
    throw new DesktopError('CLOUD_STORAGE_INVALID', versionNodeId ? '版本回执无效。' : '上传回执无效。')
  }
  const ids = idsOf(subject, upload)
  try {
    const isStored = await putRange(session, ticket.upload_url, file, { start: 0, sizeBytes: size, md5: digest })
    if (!isStored) throw new DesktopError('CLOUD_UPLOAD_FAILED', '文件上传未完成，请重试。')
    // The bytes count only once completion is posted. The await keeps a failure of that request
    // inside this `try`, so it too leads to the abort below.
    return await session.post(completionPath(ids, {}))
  } catch (error) {
    // Nobody could continue it. If this fails too, the service lets the upload expire.
    if (!versionNodeId && !operationId) await session.post(`/v1/drive/uploads/${ids.nodeId}/abort`).catch(() => {})
    // The first error is the one thrown, since a failed abort is swallowed above.
    throw error
  }
}

/*
 * Uploads a large file in parts and can continue after an interruption. `uploadInParts` finds or
 * adds a journal record for the file, and `sendMissingParts` opens the operation with the service
 * and sends what it still lacks. `sendPart` checks, signs and stores one part at a time. The
 * record is removed only after success, so any error leaves it for the next attempt.
 */
import * as v from 'valibot'
import { isDriveId } from '../../../../common/drive/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import type { Answer, DriveSession } from '../drive-session.ts'
import { multipartKey, multipartRecordSchema, olderPartSize } from '../older-journals.ts'
import { digestChunks, type FilePart, partsOf, readChunks } from '../upload/file-chunks.ts'
import {
  completionPath,
  findMissingParts,
  idsOf,
  isActive,
  isSignedFor,
  partPath,
  resumeInvalid,
  subjectOf,
  type UploadIds,
} from '../upload/upload-protocol.ts'
import { fileChanged } from '../upload/upload-source.ts'
import { type DirectUploadDependencies, type OpenUpload, putRange, unexpired } from './direct-upload.ts'

const mostRecords = 100

export const changedBetweenParts = '文件已变化，请重新选择。'

/** The journal remembers the operation, so that choosing the same file again continues it. */
export async function uploadInParts(upload: OpenUpload, dependencies: DirectUploadDependencies): Promise<Answer> {
  const { session, journals, clock } = dependencies
  const stored = await journals.parts.read().finally(session.check)
  if (!v.is(v.array(multipartRecordSchema), stored)) throw resumeInvalid('上传进度无法读取，请保留本地数据。')
  const records = unexpired(stored, clock)
  const key = multipartKey(upload)
  // A caller with its own operation id resumes only that operation. Without one, the first record
  // with the same key will do.
  const begun = records.find(
    record => record.key === key && record.operationId === (upload.operationId ?? record.operationId),
  )
  const record = begun ?? { key, operationId: upload.operationId ?? newId(), createdAt: clock.now() }
  // The new record is last, so with 100 already stored the first one is dropped and the new one
  // stays.
  const kept = begun ? records : [...records, record].slice(-mostRecords)
  // Written before the service hears of the operation, so a crash during the first part can still
  // be resumed.
  if (!begun) await journals.parts.write(kept).finally(session.check)
  const saved = await sendMissingParts(upload, record.operationId, session)
  // Writes back the list read before sending, less this record. That relies on transfers not
  // overlapping, which `CloudDriveService` ensures for its own.
  await journals.parts.write(kept.filter(other => other !== record)).finally(session.check)
  return saved
}

async function sendMissingParts(upload: OpenUpload, operationId: string, session: DriveSession): Promise<Answer> {
  const { size, digest, parts, name, parentId, versionNodeId, expectedVersionId } = upload
  const content = { operation_id: operationId, size_bytes: size, content_md5: digest, part_md5: parts }
  const succession = { node_id: versionNodeId, expected_version_id: expectedVersionId }
  const ticket = await (versionNodeId
    ? session.post('/v1/drive/multipart/versions', { ...content, ...succession })
    : session.post('/v1/drive/multipart', { ...content, parent_id: parentId, name }))
  const subject = subjectOf(ticket, upload)
  // The part size must be the one used for hashing in `hashAndSend`, or the digests wouldn't match
  // the ranges.
  const missing = findMissingParts(ticket, partsOf(upload, size, olderPartSize), olderPartSize)
  // An empty list is valid: every part is stored and only completion remains. A missing list means
  // the service's answer doesn't fit this file.
  if (!missing || !isDriveId(subject.id)) throw resumeInvalid('服务器上传进度无效。')
  // The operation was completed earlier, for instance when the last answer got lost, so there is
  // nothing to send.
  if (isActive(subject)) return versionNodeId ? ticket : subject
  const ids = idsOf(subject, upload)
  // If parts 1 and 3 of 3 are stored, only part 2 is sent. One failed part ends the loop before
  // completion.
  for (const part of missing) await sendPart(upload, ids, part, session)
  return session.post(completionPath(ids, { partSize: olderPartSize }))
}

async function sendPart({ file }: OpenUpload, ids: UploadIds, part: FilePart, session: DriveSession): Promise<void> {
  const { digest } = await digestChunks(readChunks(file, part, session.check))
  // Much time may have passed since the whole file was hashed, so each part is read again just
  // before sending. Otherwise one upload could mix old and new content.
  if (digest !== part.md5) throw fileChanged(changedBetweenParts)
  // Signed one by one just before use, so an address doesn't age while earlier parts are sent.
  const signed = await session.post(partPath(ids, part))
  if (!isSignedFor(signed, part)) throw resumeInvalid('上传分片信息无效。')
  if (!(await putRange(session, signed.upload_url, file, part))) {
    throw new DesktopError('CLOUD_UPLOAD_PAUSED', '上传中断。再次选择同一文件，将继续上传未完成部分（进度保留 7 天）。')
  }
}

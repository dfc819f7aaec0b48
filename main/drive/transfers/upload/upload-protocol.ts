import { isDriveId } from '../../../../common/drive/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import { parseUtcTime } from '../../../../lib/pure/clock.ts'
import { fieldsOf, isIntegerBetween, isRecord, matches } from '../../../../lib/pure/records.ts'
import type { Answer } from '../drive-session.ts'
import type { CloudTransferEntry, Succession } from '../tasks/task-records.ts'
import type { FilePart } from './file-chunks.ts'

/** How the service's routes name an upload: a new file by its node, a later version by its own id. */
export interface UploadIds {
  nodeId: string
  versionId?: string
}

export const operationPath = ({ operationId }: CloudTransferEntry) => `/v1/drive/transfers/operations/${operationId}`

export function pendingUploadPath({ nodeId, versionId }: UploadIds, action: 'renew' | 'cancel'): string {
  return `/v1/drive/transfers/${versionId ? `version/${versionId}` : `node/${nodeId}`}/${action}`
}

export function partPath({ nodeId, versionId }: UploadIds, { number }: FilePart): string {
  return `/v1/drive/multipart/${versionId ? `versions/${versionId}` : nodeId}/parts/${number}`
}

export function completionPath({ nodeId, versionId }: UploadIds, { partSize }: { partSize?: number }): string {
  if (partSize) return `/v1/drive/multipart/${versionId ? `versions/${nodeId}/${versionId}` : nodeId}/complete`
  return `/v1/drive/${versionId ? `nodes/${nodeId}/versions/${versionId}` : `uploads/${nodeId}`}/complete`
}

export function prepareItem({ operationId, name, size, digest }: CloudTransferEntry, parentId: string | null) {
  return { operation_id: operationId, parent_id: parentId, name, size_bytes: size, content_md5: digest }
}

/** What a ticket, an operation or a receipt is about: the version for a version upload, else the node. */
export function subjectOf(answer: Answer, { versionNodeId }: Succession): Answer {
  return fieldsOf(versionNodeId ? answer.version : (answer.node ?? answer))
}

export function idsOf({ id }: Answer, { versionNodeId }: Succession): UploadIds {
  if (!isDriveId(id)) throw new DesktopError('CLOUD_RECEIPT_INVALID', '上传身份无效。')
  return versionNodeId ? { nodeId: versionNodeId, versionId: id } : { nodeId: id, versionId: undefined }
}

export const isActive = ({ status }: Answer) => status === 'active'
export const isVoid = ({ status }: Answer) => status === 'deleted' || status === 'expired'

/** The ticket that a batch's answer holds for one operation. Its refusal is thrown, and so is its absence. */
export function preparedTicket({ items }: Answer, operationId: string): Answer {
  const item = (Array.isArray(items) ? items : [])
    .map(fieldsOf)
    .find(({ operation_id }) => operation_id === operationId)
  if (item?.ok === true && isRecord(item.ticket)) return item.ticket
  const error = fieldsOf(item?.error)
  throw new DesktopError(matches(error.code, /\S/) ? error.code : 'CLOUD_PREPARE_FAILED', '上传准备失败。', error)
}

/** The parts that the service doesn't hold yet, or nothing when its ticket is for another layout. */
export function findMissingParts(ticket: Answer, parts: FilePart[], partSize: number): FilePart[] | undefined {
  const { part_size, completed } = ticket
  if (part_size !== partSize || !Array.isArray(completed)) return undefined
  if (!completed.every(number => isIntegerBetween(number, 1, parts.length))) return undefined
  const held = new Set(completed)
  return parts.filter(({ number }) => !held.has(number))
}

export function isSignedFor(signed: Answer, { number, md5, sizeBytes }: FilePart): boolean {
  const headers = fieldsOf(signed.headers)
  return signed.part_number === number && headers['Content-MD5'] === md5 && headers['Content-Length'] === `${sizeBytes}`
}

/** One that can't be read is `NaN`. */
export function expiryOf({ expires_at: text }: Answer): number {
  return typeof text === 'string' ? parseUtcTime(text) : Number.NaN
}

export const resumeInvalid = (message: string) => new DesktopError('CLOUD_RESUME_INVALID', message)

/*
 * Checks the service's record of a copy against the stored task and merges its progress into the
 * task, or throws when the two don't fit.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import { isHex32, isServiceId, type ShareCopyTask } from '../../../common/sharing/index.ts'
import { isIntegerBetween } from '../../../lib/pure/records.ts'
import type { ServiceRecord } from '../share-call.ts'

export const copyUnconfirmed = (message: string) => new DesktopError('SHARE_COPY_UNCONFIRMED', message)

/** The task as the service's record leaves it, provided that the record is this task's and doesn't go back. */
export function checkLibraryCopy(task: ShareCopyTask, record: ServiceRecord): ShareCopyTask {
  // What the task doesn't know yet is taken from the record; once known, it must stay the same.
  // With a `total` of 5 and a `next` of 2 stored, a preparing copy may report 2 to 5, a completed
  // one only 5.
  const { copy_id: copyId, delivery_id, status, total, next_index: next, completed, folder_id: folderId } = record
  if (
    !isServiceId('library_copy', copyId) ||
    copyId !== (task.copyId ?? copyId) ||
    delivery_id !== task.deliveryId ||
    (status !== 'preparing' && status !== 'completed' && status !== 'cancelled') ||
    !isIntegerBetween(total, 1, 100) ||
    total !== (task.total || total) ||
    !isIntegerBetween(next, status === 'completed' ? total : task.next, total) ||
    !Array.isArray(completed) ||
    completed.length !== next ||
    (folderId !== null && !isHex32(folderId) && !isIntegerBetween(folderId, 1))
  ) {
    throw copyUnconfirmed('保存进度未确认，请刷新后继续。')
  }
  // The old error and folder go, so that a record without a folder leaves none behind.
  const { error: _error, folderId: _folderId, ...kept } = task
  // The service prepares nothing further until it is asked, hence paused.
  const progress = { copyId, status: status === 'preparing' ? 'paused' : status, next, total } as const
  return { ...kept, ...progress, ...(folderId !== null && { folderId }) }
}

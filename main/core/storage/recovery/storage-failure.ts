import { DesktopError, type ErrorCode, toDesktopError } from '../../../../common/errors/index.ts'
import type { StorageFailureKind } from '../../../../common/local-storage-progress.ts'

export interface StorageFailure {
  code: string
  failure: StorageFailureKind
  /** The system asks for permission once in the life of a process, so only a new one can try again. */
  restart: boolean
  message: string
  advice?: string
}

type Description = Pick<StorageFailure, 'failure' | 'restart' | 'message'>

const legacyDataUnread: Description = {
  failure: 'read',
  restart: true,
  message: '旧版数据未能读取，原数据仍保留。请重新打开应用恢复；如仍未成功，可复制诊断信息联系支持。',
}

const descriptions: Partial<Record<ErrorCode, Description>> = {
  SECURE_STORAGE_TIMEOUT: {
    failure: 'timeout',
    restart: false,
    message: '系统仍在读取旧版数据。请完成可能出现的系统授权，完成后会自动继续。',
  },
  SECURE_STORAGE_UNAVAILABLE: {
    failure: 'authorization',
    restart: true,
    message: '系统暂时无法访问旧版数据。请重新打开应用，并在系统授权窗口中允许访问。',
  },
  SECURE_STORAGE_DECRYPT_FAILED: legacyDataUnread,
  SECURE_STORAGE_READ_FAILED: legacyDataUnread,
}

const dataFailure: Description = {
  failure: 'data',
  restart: false,
  message: '本地数据暂时无法恢复，原数据和备份已保留。请退出并联系支持，或修复后重试。',
}

const diskCodes: ErrorCode[] = ['DISK_FULL', 'DISK_READ_ONLY', 'FILE_ACCESS_DENIED']

export function describeStorageFailure(thrown: unknown): StorageFailure {
  if (thrown instanceof DesktopError) return { code: thrown.code, ...(descriptions[thrown.code] ?? dataFailure) }
  return { code: 'LOCAL_STORAGE_UNAVAILABLE', ...dataFailure, advice: findDiskAdvice(thrown) }
}

/** What the user can do about a disk that is full, read-only or closed to them. */
export function findDiskAdvice(thrown: unknown): string | undefined {
  const { code, message } = toDesktopError(thrown)
  return diskCodes.includes(code) ? message : undefined
}

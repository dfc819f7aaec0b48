import { DesktopError } from '../../../common/errors/index.ts'
import { isLegacyReadError } from './legacy/legacy-secret-reader.ts'

const code = 'LOCAL_STORAGE_UNAVAILABLE'

class UnreadableStorageError extends DesktopError {}

export function unreadableStorage(cause?: unknown): DesktopError {
  const message = '本地加密密钥或数据无法读取。原数据已保留，请恢复数据目录及其密钥后重试。'
  return new UnreadableStorageError(code, message, undefined, { cause })
}

/** Whether the sealer has refused the bytes themselves, so that reading them again is of no use. */
export function isDamagedFileError(error: unknown): boolean {
  return error instanceof UnreadableStorageError || isLegacyReadError(error, 'decrypt-failed')
}

/** For those who were waiting when the opening was given up. */
export function stoppedWhileWaiting(): DesktopError {
  return new DesktopError(code, '本地数据恢复已停止，原数据仍保留。')
}

export function openingRefused(): DesktopError {
  return new DesktopError(code, '本地数据恢复已停止。')
}

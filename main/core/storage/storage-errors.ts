import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import { isLegacyReadError } from './legacy/legacy-secret-reader.ts'

const code = 'LOCAL_STORAGE_UNAVAILABLE'

class UnreadableStorageError extends DesktopError {}

/** For bytes that no sealer of this kind has made. */
export class NotSealedError extends Error {}

const damageErrors = [UnreadableStorageError, NotSealedError, SyntaxError, v.ValiError]

export function unreadableStorage(cause?: unknown): DesktopError {
  const message = '本地加密密钥或数据无法读取。原数据已保留，请恢复数据目录及其密钥后重试。'
  return new UnreadableStorageError(code, message, undefined, { cause })
}

/** Whether the fault lies in what a file holds, sealed or opened, so that reading it again is of no use. */
export function isDamagedFileError(error: unknown): boolean {
  return damageErrors.some(kind => error instanceof kind) || isLegacyReadError(error, 'decrypt-failed')
}

/** For those who were waiting when the opening was given up. */
export function stoppedWhileWaiting(): DesktopError {
  return new DesktopError(code, '本地数据恢复已停止，原数据仍保留。')
}

export function openingRefused(): DesktopError {
  return new DesktopError(code, '本地数据恢复已停止。')
}

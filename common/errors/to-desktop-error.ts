import { isKeyOf, isRecord } from '../../lib/pure/records.ts'
import { DesktopError } from './desktop-error.ts'
import { type StandardCode, standardMessages } from './standard-messages.ts'

/** What the file system, SQLite and the runtime client say, in our own codes. */
const foreignCodes = new Map<unknown, StandardCode>([
  ['ENOSPC', 'DISK_FULL'],
  ['EDQUOT', 'DISK_FULL'],
  ['database or disk is full', 'DISK_FULL'],
  ['EROFS', 'DISK_READ_ONLY'],
  ['attempt to write a readonly database', 'DISK_READ_ONLY'],
  ['EACCES', 'FILE_ACCESS_DENIED'],
  ['ENAMETOOLONG', 'NAME_TOO_LONG'],
  ['Divur request timed out', 'RUNTIME_TIMEOUT'],
  ['Divur not connected', 'RUNTIME_DISCONNECTED'],
  ['Divur disconnected', 'RUNTIME_DISCONNECTED'],
  ['Divur transport closed', 'RUNTIME_DISCONNECTED'],
])

/** Used at every boundary, so that no raw platform message reaches the user. */
export function toDesktopError(thrown: unknown): DesktopError {
  if (thrown instanceof DesktopError) return thrown
  const [code, message] = describe(thrown)
  return new DesktopError(code, message, undefined, { cause: thrown })
}

function describe(thrown: unknown): [code: string, message: string] {
  const code = findStandardCode(thrown)
  if (code) return [code, standardMessages[code]]
  if (thrown instanceof Error && thrown.name === 'TimeoutError') {
    return ['NETWORK_TIMEOUT', '连接超时，请检查网络后重试。']
  }
  if (thrown instanceof TypeError && thrown.message === 'fetch failed') {
    return ['NETWORK_UNAVAILABLE', '网络连接暂不可用，请恢复网络后重试。']
  }
  return ['UNAVAILABLE', '操作未完成，请检查服务状态后重试。']
}

function findStandardCode(thrown: unknown): StandardCode | undefined {
  if (!isRecord(thrown)) return undefined
  // The runtime can only say in words what became of its own files, after the system's code if there is one.
  const runtimeWords = typeof thrown.runtimeMessage === 'string' ? thrown.runtimeMessage.split(': ')[0] : undefined
  return [thrown.runtimeCode, thrown.code, thrown.message, runtimeWords]
    .map(said => (isKeyOf(standardMessages, said) ? said : foreignCodes.get(said)))
    .find(Boolean)
}

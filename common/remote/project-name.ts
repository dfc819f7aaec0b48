import { isDeviceName } from '../../lib/pure/text/device-name.ts'
import { DesktopError } from '../errors/index.ts'
import { hasControlCharacter } from './scope.ts'

const unfitOnWindows = /["<>:/\\|?*]|\.$/

/** Returns the name trimmed. It becomes a folder's, so it must be one on every system. */
export function validateRemoteProjectName(value: unknown): string {
  const name = typeof value === 'string' ? value.trim() : ''
  const isPortable = !hasControlCharacter(name) && !unfitOnWindows.test(name) && !isDeviceName(name)
  if (!name || name.length > 100 || !isPortable) {
    throw new DesktopError('REMOTE_PROJECT_NAME', '请使用有效的项目名称。')
  }
  return name
}

import { DesktopError } from '../errors/index.ts'
import { hasControlCharacter } from './scope.ts'

const reservedOnWindows = /["<>:/\\|?*]|\.$|^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i

/** Returns the name trimmed. It becomes a folder's, so it must be one on every system. */
export function validateRemoteProjectName(value: unknown): string {
  const name = typeof value === 'string' ? value.trim() : ''
  if (!name || name.length > 100 || hasControlCharacter(name) || reservedOnWindows.test(name)) {
    throw new DesktopError('REMOTE_PROJECT_NAME', '请使用有效的项目名称。')
  }
  return name
}

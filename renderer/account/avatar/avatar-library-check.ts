import {
  type AvatarLibrary,
  avatarIds,
  avatarLibraryDigest,
  avatarLibrarySchema,
  avatarLibraryVersion,
} from '../../../common/account/index.ts'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { isRecord } from '../../../lib/pure/records.ts'

const matchKey = `vrd.avatar-library:${avatarLibraryDigest}`
const connectionFailures = ['NETWORK_UNAVAILABLE', 'NETWORK_TIMEOUT', 'CONNECTION_RESET']

/** Whether the service knows the same built-in avatars. While it can't be reached, its last answer stands. */
export async function isAvatarLibraryAvailable(desktop: DesktopApi): Promise<boolean> {
  const result = await desktop.avatarLibrary().catch(() => undefined)
  if (!result) return false
  if (!result.ok && connectionFailures.includes(result.code)) return localStorage.getItem(matchKey) === '1'
  const matches = result.ok && isOurLibrary(result.value)
  rememberMatch(matches)
  return matches
}

function isOurLibrary({ schema_version, version, digest, items }: AvatarLibrary): boolean {
  return (
    schema_version === avatarLibrarySchema &&
    version === avatarLibraryVersion &&
    digest === avatarLibraryDigest &&
    Array.isArray(items) &&
    items.length === avatarIds.length &&
    items.every((item, index) => isRecord(item) && item.id === avatarIds[index])
  )
}

function rememberMatch(matches: boolean): void {
  try {
    if (matches) localStorage.setItem(matchKey, '1')
    else localStorage.removeItem(matchKey)
  } catch {
    // A full storage only means that the library isn't offered while offline.
  }
}

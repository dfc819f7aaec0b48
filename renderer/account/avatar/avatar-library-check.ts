/*
 * Decides whether the built-in avatars can be offered, by comparing the service's library with the
 * one built in here. A definite answer is remembered in local storage and used again when the
 * service can't be reached.
 */
import {
  type AvatarLibrary,
  avatarIds,
  avatarLibraryDigest,
  avatarLibrarySchema,
  avatarLibraryVersion,
} from '../../../common/account/index.ts'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { ErrorCode } from '../../../common/errors/index.ts'
import { isRecord } from '../../../lib/pure/records.ts'
import { storeLocally } from '../../base/index.ts'

/**
 * The digest is part of the key, so an answer about another library is never taken for one about
 * this.
 */
const matchKey = `vrd.avatar-library:${avatarLibraryDigest}`
const connectionFailures: ErrorCode[] = ['NETWORK_UNAVAILABLE', 'NETWORK_TIMEOUT', 'CONNECTION_RESET']

/** Whether the service knows the same built-in avatars. While it can't be reached, its last answer stands. */
export async function isAvatarLibraryAvailable(desktop: DesktopApi): Promise<boolean> {
  const answer = await desktop.avatarLibrary().catch(() => undefined)
  if (!answer) return false
  if (!answer.ok && connectionFailures.includes(answer.code)) return localStorage.getItem(matchKey) === '1'
  const matches = answer.ok && isOurLibrary(answer.value)
  // Any other refusal counts as no match too, and clears an earlier `1`.
  storeLocally(matchKey, matches ? '1' : undefined)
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

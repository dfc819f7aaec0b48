/*
 * Provides a library answer that passes the check as ours, for tests to serve or alter.
 */
import {
  type AvatarLibrary,
  avatarIds,
  avatarLibraryDigest,
  avatarLibrarySchema,
  avatarLibraryVersion,
} from '../../../common/account/index.ts'

export const ourLibrary = {
  schema_version: avatarLibrarySchema,
  version: avatarLibraryVersion,
  digest: avatarLibraryDigest,
  items: avatarIds.map(id => ({ id })),
} satisfies AvatarLibrary

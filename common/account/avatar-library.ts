export const avatarLibrarySchema = 'account.avatar-library/v1'
export const avatarLibraryVersion = 'lab-companions-v1'

/** The built-in avatars, in the order that the service lists them. */
export const avatarIds: readonly string[] = Array.from(
  { length: 36 },
  (_, index) => `lab-v1-${String(index + 1).padStart(2, '0')}`,
)

/** SHA-256 of the ids joined by line feeds. The service reports the same value when it has the same set. */
export const avatarLibraryDigest = 'e0f2f2b6ba68da44667ba073a13e4c8db2b888575e09ded8aa34ca9668129143'

/** The service's answer as it came: whoever reads a field checks it. */
export type AvatarLibrary = Record<string, unknown>

export function isAvatarId(value: unknown): value is string {
  return typeof value === 'string' && avatarIds.includes(value)
}

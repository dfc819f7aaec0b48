export const ownAvatarPath = '/api/auth/avatar'

export function friendAvatarPath(principalId: string | undefined, friendshipId: string | undefined): string {
  return principalAvatarPath(principalId, 'friendship_id', friendshipId)
}

export function groupMemberAvatarPath(principalId: string | undefined, groupId: string | undefined): string {
  return principalAvatarPath(principalId, 'group_id', groupId)
}

/** Somebody else's picture is seen through a tie to them. Without one there is no path. */
function principalAvatarPath(principalId: string | undefined, tie: string, tieId: string | undefined): string {
  if (!principalId || !tieId) return ''
  return `/api/v1/collaboration/principals/${encodeURIComponent(principalId)}/avatar?${tie}=${encodeURIComponent(tieId)}`
}

export interface AvatarReadRequest {
  path: string
  revision: number
}

/** An image with status 200, or a refusal in JSON as the service would word it. */
export interface AvatarReply {
  status: number
  contentType: string
  bytes: Uint8Array
  retryAfterMs?: number
}

/** Says that an avatar is on screen, or no longer is. Only those on screen are watched for changes. */
export interface AvatarSubscription extends AvatarReadRequest {
  id: string
  active: boolean
}

export interface AvatarsChangedEvent {
  revision: number
  paths: string[]
}

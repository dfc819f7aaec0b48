export const ownAvatarPath = '/api/auth/avatar'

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

export const messageImageTypes = ['image/jpeg', 'image/png', 'image/webp'] as const

export const mediaLeasePath = '/v1/collaboration/media-leases'

/** However long the service grants a picture, it is asked again after this time. */
export const longestLeaseMs = 30_000

export interface ImageGeometry {
  width: number
  height: number
}

export interface CollaborationImage {
  path: string
  contentType: string
  bytes: Uint8Array
  imageGeometry?: ImageGeometry
}

export interface CollaborationImageRequest {
  path: string
  revision: number
}

export interface CollaborationImageReply extends Omit<CollaborationImage, 'path'> {
  status: number
}

/** Without parameters, in lower case. */
export function bareMediaType(contentType: string | null | undefined): string {
  return (contentType ?? '').replace(/;.*/s, '').trim().toLowerCase()
}

export function isMessageImageType(contentType: string | null | undefined): boolean {
  return messageImageTypes.some(type => type === bareMediaType(contentType))
}

/** How a service that has no leases answers a request for one. */
export function meansNoLeases(status: number | undefined): boolean {
  return status === 404 || status === 405 || status === 501
}

/** Also when more is left than a lease ever has: setting the clock back must not lengthen what a reader may see. */
export function isLeaseOver(expires: number, now: number): boolean {
  return expires <= now || expires > now + longestLeaseMs
}

export function leaseDurationMs(leaseSeconds: unknown): number {
  return typeof leaseSeconds === 'number' && leaseSeconds > 0 ? Math.min(longestLeaseMs, leaseSeconds * 1000) : 0
}

import { ownAvatarPath } from '../../../common/collaboration/index.ts'

const groupPath = /^\/api\/v1\/collaboration\/research-groups\/group_[0-9a-f]{32}\/avatar$/
const principalPath = /^\/api\/v1\/collaboration\/principals\/principal_[0-9a-f]{32}\/avatar$/
/** A principal is seen through a friendship or through a group. */
const principalContext = /^\?(friendship|group)_id=\1_[0-9a-f]{32}$/

/** The one spelling of an avatar's address. Anything that isn't exactly such an address is refused. */
export function normalizeAvatarPath(given: unknown): string {
  if (typeof given !== 'string') throw new Error('Invalid avatar path')
  const address = given.startsWith('/api/') ? given : `/api${given}`
  const [, path = '', query = ''] = /^([^?]*)(.*)$/s.exec(address) ?? []
  const isPrincipal = principalPath.test(path)
  if (!isPrincipal && path !== ownAvatarPath && !groupPath.test(path)) throw new Error('Invalid avatar path')
  if (query && !(isPrincipal && principalContext.test(query))) throw new Error('Invalid avatar context')
  return address
}

export function isNormalAvatarPath(path: string): boolean {
  try {
    return normalizeAvatarPath(path) === path
  } catch {
    return false
  }
}

interface PictureAddresses {
  /** Names owner and version only, so that every way of seeing someone shares one stored picture. */
  cacheKey: string
  downloadPath: string
}

export function pictureAddresses(path: string, owner: string, revision: string): PictureAddresses {
  const version = `v=${revision}&size=96`
  const family = owner.startsWith('group_') ? 'research-groups' : 'principals'
  return {
    cacheKey: `/api/v1/collaboration/${family}/${owner}/avatar?${version}`,
    downloadPath: `${path}${path.includes('?') ? '&' : '?'}${version}`,
  }
}

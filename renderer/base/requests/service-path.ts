import { serviceEnvironment } from '../../../common/build.ts'

/** One spelling for a service address, however the service wrote it, so that it can be a cache key. */
export function normalizeServicePath(address: string | null | undefined): string {
  const text = (address ?? '').trim()
  const path = pathOnService(text) ?? text
  return path.startsWith('/auth/') ? `/api${path}` : path
}

/** The same, for a message's picture or file, whose path the service writes with or without `/api`. */
export function apiMediaPath(address: string | null | undefined): string {
  const path = normalizeServicePath(address)
  return path.startsWith('/v1/') ? `/api${path}` : path
}

function pathOnService(text: string): string | undefined {
  if (!URL.canParse(text)) return undefined
  const { protocol, host, pathname, search } = new URL(text)
  const isOurs = /^https?:$/.test(protocol) && host === new URL(serviceEnvironment.origin).host
  return isOurs ? pathname + search : undefined
}

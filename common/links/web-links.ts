import { isLocalHostName } from './local-hosts.ts'

/** The attributes of an anchor. Only a link that leaves the application has `target` and `rel`. */
export interface SafeLink {
  href: string
  target?: '_blank'
  rel?: 'noopener noreferrer'
}

// The window's page has a scheme of its own, so no web address is on its origin, and any origin can stand in for it.
const standInOrigin = 'https://window.invalid'

/** Accepts an anchor in the page, a path in the application, and a public web address. */
export function isSafeWebLink(value: string | null | undefined): SafeLink | undefined {
  if (!value || /[\0-\x1f\x7f\\]/.test(value)) return undefined
  const link = value.trim()
  if (link.startsWith('#')) return { href: link }
  if (link.startsWith('//')) return undefined
  return link.startsWith('/') ? pathLink(link) : outsideLink(link)
}

function pathLink(link: string): SafeLink | undefined {
  const { pathname, search, hash } = new URL(link, standInOrigin)
  // `/.//host` resolves to `//host`, which as an address names another host.
  return pathname.startsWith('//') ? undefined : { href: pathname + search + hash }
}

function outsideLink(link: string): SafeLink | undefined {
  if (!URL.canParse(link)) return undefined
  const { protocol, username, password, port, hostname, href } = new URL(link)
  if (!/^https?:$/.test(protocol) || username || password || port || isLocalHostName(hostname)) return undefined
  return { href, target: '_blank', rel: 'noopener noreferrer' }
}

export function normalizeWebLink(value: string | null | undefined): string | undefined {
  const link = value?.trim() ?? ''
  return /^https?:\/\//i.test(link) ? isSafeWebLink(link)?.href : undefined
}

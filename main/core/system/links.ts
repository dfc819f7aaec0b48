import { invalidInput } from '../../../common/errors/index.ts'

const maxLinkLength = 6000

export function externalLink(text: unknown): string {
  if (typeof text !== 'string' || text.length > maxLinkLength || !URL.canParse(text)) throw invalidInput('无效的链接。')
  const link = findWebLink(text)
  if (!link) throw invalidInput('不支持的链接。')
  return link
}

/** Links come from texts that others wrote. Any other scheme could start a program of the writer's choice. */
export function findWebLink(text: string): string | undefined {
  if (!URL.canParse(text)) return undefined
  const { protocol, username, password, href } = new URL(text)
  return ['http:', 'https:'].includes(protocol) && !username && !password ? href : undefined
}

export function downloadPageUrl(updateHost: string, channel: string): string {
  const page = channel === 'internal' ? 'vltest/' : `?channel=${channel === 'latest' ? 'latest' : 'stable'}`
  return new URL(`/updates/vrd/${page}`, updateHost).href
}

import { invalidInput } from '../../../common/errors/index.ts'

const maxLinkLength = 6000

export function externalLink(text: unknown): string {
  if (typeof text !== 'string' || text.length > maxLinkLength || !URL.canParse(text)) throw invalidInput('无效的链接。')
  const { protocol, username, password, href } = new URL(text)
  // Links come from texts that others wrote. Any other scheme could start a program of the writer's choice.
  if (!['http:', 'https:'].includes(protocol) || username || password) throw invalidInput('不支持的链接。')
  return href
}

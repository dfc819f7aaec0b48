import { searchHost } from '../build.ts'
import { normalizeAddress } from './address.ts'

const looksLikeAddress = [
  /^[a-z][\w+.-]*:/i,
  /^(localhost|\[::1\])([:/]|$)/i,
  /^[^\s/]+\.[^\s/]+([/:?#]|$)/,
  // A password that was pasted with its address must not go to the search engine.
  /@/,
  /^\/\//,
]

/** Returns nothing for empty input, and throws the sentence that the user reads. */
export function parseAddressOrSearch(input: unknown): string | undefined {
  if (typeof input !== 'string' || input.length > 8192 || /[\0-\x1f\x7f\\]/.test(input)) {
    throw new Error('地址或搜索内容无效。')
  }
  const text = input.trim()
  return looksLikeAddress.some(pattern => pattern.test(text)) ? normalizeAddress(text) : buildSearchUrl(text)
}

function buildSearchUrl(text: string): string | undefined {
  if (text.length > 2000) throw new Error('搜索内容无效或过长。')
  return text ? `https://${searchHost}/search?${new URLSearchParams({ q: text })}` : undefined
}

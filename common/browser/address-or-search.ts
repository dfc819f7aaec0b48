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

/** Copied from a paper or a database. As addresses these are refused, or lead to some computer of the network. */
const looksLikeIdentifier = [
  // `10.1038/nature12373`, `NM_000546.6` and `p.R175H`: no top-level domain has a digit, except in its encoded form.
  /^(?!\d+(\.\d+){3}([/:?#]|$))[^\s/:?#]*\.(?!xn--)[^\s/:?#.]*\d[^\s/:?#.]*([/:?#]|$)/i,
  // `GO:0006915`, `HGNC:11998` and `chr1:100-200`: what follows a host is its port, and nobody types a host in capitals.
  /^(?!\w*[a-z]\w*:[1-9]\d{0,4}([/?#]|$))\w+: ?\d/,
]

/** Returns nothing for empty input, and throws the sentence that the user reads. */
export function parseAddressOrSearch(input: unknown): string | undefined {
  if (typeof input !== 'string' || input.length > 8192 || /[\0-\x1f\x7f\\]/.test(input)) {
    throw new Error('地址或搜索内容无效。')
  }
  const text = input.trim()
  const isLike = (patterns: RegExp[]) => patterns.some(pattern => pattern.test(text))
  const isAddress = isLike(looksLikeAddress) && (text.includes('@') || !isLike(looksLikeIdentifier))
  return isAddress ? normalizeAddress(text) : buildSearchUrl(text)
}

function buildSearchUrl(text: string): string | undefined {
  if (text.length > 2000) throw new Error('搜索内容无效或过长。')
  return text ? `https://${searchHost}/search?${new URLSearchParams({ q: text })}` : undefined
}

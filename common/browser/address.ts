const longestAddress = 8192
const localHost = /^(localhost|127(\.\d{1,3}){3}|\[::1\])(:\d+)?(\/|$)/i
const webScheme = /^https?:\/\//i
const hostAndPort = /^[a-z\d.-]+:\d+(\/|$)/i
const anyScheme = /^[a-z][\w+.-]*:/i

export const blankAddress = 'about:blank'

/** Returns an absolute `http:` or `https:` address, or throws the sentence that the user reads. */
export function normalizeAddress(input: unknown): string {
  if (typeof input !== 'string' || input.length > longestAddress) throw new Error('请输入有效的网址。')
  // Browsers leave a backslash behind the path as it is, such as those of a molecule that a link names by its SMILES.
  const text = input.trim().replace(/[?#].*/, tail => tail.replaceAll('\\', '%5C'))
  if (!text || /[\s\x85\0-\x1f\x7f\\]/.test(text)) throw new Error('请输入网址，不支持直接搜索。')
  const hasScheme = webScheme.test(text)
  if (!hasScheme && anyScheme.test(text) && !hostAndPort.test(text)) throw new Error('仅支持 HTTP 或 HTTPS 网址。')

  const isLocal = localHost.test(text)
  const whole = hasScheme ? text : `${isLocal ? 'http' : 'https'}://${text}`
  const url = URL.canParse(whole) ? new URL(whole) : undefined
  if (!url || url.username || url.password || !(hasScheme || isLocal || url.hostname.includes('.'))) {
    throw new Error('请输入有效的 HTTP 或 HTTPS 网址。')
  }
  return url.href
}

/** For a link, which names its scheme. Any other scheme than the web's could start a program of its writer's choice. */
export function findWebAddress(text: unknown): string | undefined {
  if (typeof text !== 'string' || !webScheme.test(text)) return undefined
  try {
    return normalizeAddress(text)
  } catch {
    return undefined
  }
}

export function isBrowsableUrl(url: unknown): url is string {
  return url === blankAddress || findWebAddress(url) !== undefined
}

export function originLabel(url: string): string {
  return URL.canParse(url) ? new URL(url).origin : '未知来源'
}

export function findWebOrigin(url: string): string | undefined {
  return webScheme.test(url) && URL.canParse(url) ? new URL(url).origin : undefined
}

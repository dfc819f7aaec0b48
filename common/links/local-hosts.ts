const dottedLiteral = /^\d{1,3}(?:\.\d{1,3}){3}$/

/** A literal that isn't a valid address counts as private: nobody knows where it leads. */
export function isPrivateIPv4(text: string): boolean {
  if (!dottedLiteral.test(text)) return false
  const groups = text.split('.').map(Number)
  if (groups.some(group => group > 255)) return true
  const [first = 0, second = 0] = groups
  return (
    [0, 10, 127].includes(first) ||
    first >= 224 ||
    (first === 100 && second >= 64 && second <= 127) ||
    (first === 169 && second === 254) ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 192 && second === 168) ||
    (first === 198 && (second === 18 || second === 19))
  )
}

function isPrivateIPv6(text: string): boolean {
  if (!text.includes(':')) return false
  const address = text.toLowerCase()
  if (address === '::' || address === '::1' || /^(?:f[cd]|fe[89ab])/.test(address)) return true
  return isPrivateIPv4(mappedIPv4(address))
}

/** A URL parser rewrites `::ffff:127.0.0.1` to `::ffff:7f00:1`. */
function mappedIPv4(address: string): string {
  const groups = /ffff:([\da-f]{1,4}):([\da-f]{1,4})$/.exec(address)?.slice(1)
  if (!groups) return /ffff:([\d.]+)$/.exec(address)?.[1] ?? ''
  const words = groups.map(group => Number.parseInt(group, 16))
  return words.flatMap(word => [word >> 8, word & 0xff]).join('.')
}

export function isLocalHostName(host: string): boolean {
  const name = host
    .trim()
    .toLowerCase()
    .replace(/^\[|\]$/g, '')
    .replace(/(?<!\.)\.+$/, '')
  return /^$|^localhost$|\.local(?:host)?$/.test(name) || isPrivateIPv4(name) || isPrivateIPv6(name)
}

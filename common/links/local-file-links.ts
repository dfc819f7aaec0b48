import { projectPathOf } from '../files/index.ts'

const longestLink = 6000
const controlCharacter = /[\0-\x1f\x7f]/
const lineReference = /(?::[1-9]\d*){1,2}$/
// `report.md:12` reads like an address with the scheme `report.md`.
const fileNameWithLine = /^[^\\/:]+\.[^\\/:.]+(?::[1-9]\d*){1,2}$/

/** The path that a link in a message names, with `/` separators and without its line reference. */
export function parseLocalFileLink(value: string | null | undefined): string | undefined {
  if (!value || value.length > longestLink || controlCharacter.test(value)) return undefined
  const target = percentDecoded(encodedPathOf(value.trim()))
  if (!target || (hasScheme(target) && !fileNameWithLine.test(target))) return undefined

  const path = target.replace(lineReference, '').replaceAll('\\', '/')
  if (controlCharacter.test(path) || hasScheme(path) || path.startsWith('//')) return undefined
  const segments = path.split('/')
  if (segments.includes('..')) return undefined
  const plain = segments.filter(segment => segment !== '.').join('/')
  // Without its dot, `/.//host/share` would be a network path.
  return plain === '' || plain === '/' || plain.startsWith('//') ? undefined : plain
}

function encodedPathOf(link: string): string | undefined {
  if (/^file:/i.test(link)) return pathOfFileUrl(link)
  const [path = ''] = link.split('#')
  return path.includes('?') ? undefined : path
}

function pathOfFileUrl(link: string): string | undefined {
  if (!URL.canParse(link)) return undefined
  const { hostname, username, password, search, pathname } = new URL(link)
  if ((hostname && hostname !== 'localhost') || username || password || search) return undefined
  return pathname.replace(/^\/(?=[a-z]:\/)/i, '')
}

function percentDecoded(text: string | undefined): string | undefined {
  try {
    return text && decodeURIComponent(text)
  } catch {
    return undefined
  }
}

function hasScheme(text: string): boolean {
  return /^[a-z][a-z\d+.-]*:/i.test(text) && !/^[a-z]:[\\/]/i.test(text)
}

/** Where a link in the file at `filePath` leads, relative to the root. Nothing when it leads out of it. */
export function resolveMessageFileLink(link: string, filePath: string, root: string | undefined): string | undefined {
  const isAbsolute = /^(?:[\\/]|[a-z]:)/i.test(link)
  const folder = filePath.split(/[\\/]/).slice(0, -1)
  return projectPathOf(isAbsolute ? link : [...folder, link].join('/'), root) || undefined
}

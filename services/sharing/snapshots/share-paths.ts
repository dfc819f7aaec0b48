import { plainName } from '../../collaboration/files/file-kinds.ts'

const forbidden = /[\x00-\x1f\x7f\\:*?"<>|]|[. ]$|^(con|prn|aux|nul|(com|lpt)[1-9¹²³])(\.|$)/i

/** Whether every system that a recipient may use can store a file at this path. */
export function isPortable(path: string): boolean {
  const names = path.split('/')
  const isStorable = (name: string) => name !== '' && Buffer.byteLength(name) <= 255 && !forbidden.test(name)
  return names.length <= 16 && Buffer.byteLength(path) <= 1024 && names.every(isStorable)
}

/** A paper's title often holds a colon, and a folder of that very name couldn't be shared again. */
export function portableName(title: string): string {
  const start = [...plainName(title)].slice(0, 60).join('')
  const name = start.replaceAll(/[:*?"<>|]/g, '_').replace(/[. ]+$/, '')
  return isPortable(name) ? name : `_${name}`
}

/** Two paths that fold to the same text are one file on some system. */
export const folded = (path: string) => path.normalize('NFC').toUpperCase().toLowerCase()

export const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/** Empty at the top. */
export const parentOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')))

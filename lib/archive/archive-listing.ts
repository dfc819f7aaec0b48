import { posix } from 'node:path'
import { isDeviceName } from '../pure/text/device-name.ts'

export interface ArchiveRules {
  /** The one folder in which everything must lie. */
  topFolder: string
  /** For the sum of all entries. */
  limitBytes: number
  allowsLinks: boolean
}

export interface ArchiveHeader {
  name: string
  type: string | null
  size: number
  linkname?: string | null
}

export class UnsafeArchiveError extends Error {
  override readonly name = 'UnsafeArchiveError'
}

const mostEntries = 100_000
const mostLinkSteps = 128

/** Takes an archive's entries one by one, and throws as soon as unpacking them could reach outside the top folder. */
export class ArchiveListing {
  private readonly paths = new Set<string>()
  /** Where each link leads, from the archive's root. */
  private readonly links = new Map<string, string>()
  private bytes = 0

  constructor(private readonly rules: ArchiveRules) {}

  /** Returns the entry's path. */
  add({ name, type, size, linkname }: ArchiveHeader): string {
    const { topFolder, limitBytes } = this.rules
    const path = name.replace(/\/$/, '')
    this.bytes += size
    if (!isSafePath(path) || !`${path}/`.startsWith(`${topFolder}/`)) refuse(path, 'has a path that is not allowed')
    if (type !== 'file' && type !== 'directory' && type !== 'symlink') refuse(path, `is of the type ${type}`)
    if (this.paths.has(path)) refuse(path, 'comes twice')
    if (this.paths.size >= mostEntries || !(this.bytes <= limitBytes)) refuse(path, 'makes the archive too large')
    if (type === 'symlink') this.links.set(path, this.targetOf(path, linkname ?? ''))
    this.paths.add(path)
    return path
  }

  /** The checks that need all entries. */
  finish(): void {
    if (this.paths.size === 0) throw new UnsafeArchiveError('The archive is empty')
    for (const path of this.paths) {
      if (this.firstLinkIn(posix.dirname(path))) refuse(path, 'lies below a link')
    }
    for (const [link, target] of this.links) {
      if (!this.leadsToEntry(target)) refuse(link, 'leads to nothing in the archive')
    }
  }

  private targetOf(path: string, linkname: string): string {
    const target = posix.join(posix.dirname(path), linkname).replace(/\/$/, '')
    // After a name that is itself a link, `..` leads elsewhere on the disk than it does in a listing.
    const climbsLate = linkname
      .replace(/^(\.\.?(\/|$))+/, '')
      .split('/')
      .includes('..')
    if (!this.rules.allowsLinks || !linkname || /^\/|[\\:]/.test(linkname) || climbsLate || !isSafePath(target)) {
      refuse(path, 'is a link that is not allowed')
    }
    return target
  }

  private leadsToEntry(target: string): boolean {
    let path = target
    for (let step = 0; step <= mostLinkSteps && path.startsWith(`${this.rules.topFolder}/`); step++) {
      const link = this.firstLinkIn(path)
      if (!link) return this.paths.has(path)
      path = this.links.get(link) + path.slice(link.length)
    }
    return false
  }

  private firstLinkIn(path: string): string | undefined {
    let leading = ''
    for (const segment of path.split('/')) {
      leading = leading ? `${leading}/${segment}` : segment
      if (this.links.has(leading)) return leading
    }
    return undefined
  }
}

/** Safe on every system. An empty segment would give one file two names. */
function isSafePath(path: string): boolean {
  if (/[\\:]/.test(path) || [...path].some(character => character < ' ')) return false
  return path.split('/').every(segment => segment !== '' && !/[. ]$/.test(segment) && !isDeviceName(segment))
}

function refuse(path: string, reason: string): never {
  throw new UnsafeArchiveError(`${JSON.stringify(path)} ${reason}`)
}

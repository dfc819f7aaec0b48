import type { Dirent, Stats } from 'node:fs'
import { lstat, opendir } from 'node:fs/promises'
import { basename } from 'node:path'
import { DesktopError } from '../../../../common/errors/index.ts'
import { type FileShareTarget, folderShareLimits, portableShareName } from '../../../../common/sharing/index.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'
import { hasErrorCode } from '../../../../lib/system-error.ts'
import {
  type GuardedPath,
  type ProjectFiles,
  unsharableLinkError,
  withEntry,
  withFolder,
} from '../../../files/index.ts'
import type { LocalEntry } from '../../outbox/payloads.ts'

export interface WalkedItem {
  projectPath: string
  stamp: string
  /** Why it can't be shared. */
  unavailable?: string
  entry: LocalEntry
}

/** Each folder comes before what it holds. */
export interface Walked {
  root: string
  items: WalkedItem[]
}

export interface WalkContext {
  projectFiles: Pick<ProjectFiles, 'sharingPath'>
  target: FileShareTarget
  check(): void
}

const { maxEntries, maxFileBytes, maxTotalBytes } = folderShareLimits

/** Below the chosen item, these make one entry unavailable and leave the others to be shared. */
const toleratedCodes = [
  'LINK',
  'INVALID_PATH',
  'SHARE_UNSUPPORTED',
  'SHARE_NAME_CONFLICT',
  'SHARE_FILE_TOO_LARGE',
  'ENOENT',
  'EACCES',
  'EPERM',
]

export const unreadable = '文件不存在或没有读取权限。'
export const sourceChanged = () => new DesktopError('SHARE_SOURCE_CHANGED', '文件或目录已变化，请关闭并重新确认分享。')
const tooLarge = (message: string) => new DesktopError('SHARE_TOO_LARGE', message)
const tooManyNames = () => tooLarge('目录超过 100 项，请缩小范围。')

/** With the time of the last change of status, which unlike that of modification can't be set back. */
export const fileStamp = ({ dev, ino, size, mtimeMs, ctimeMs, mode }: Stats) =>
  [dev, ino, size, mtimeMs, ctimeMs, mode].join(':')

export const statusOf = (place: GuardedPath) => withEntry(place, path => lstat(path))

export async function locate(
  { projectFiles, target }: WalkContext,
  root: string,
  projectPath: string,
): Promise<GuardedPath> {
  const place = await projectFiles.sharingPath(target.projectId, projectPath)
  if (place.root !== root) throw sourceChanged()
  return place
}

/** Lists the chosen file or folder within the limits of a share. It reads no file. */
export async function walk(context: WalkContext): Promise<Walked> {
  const { projectFiles, target } = context
  const { root, path } = await projectFiles.sharingPath(target.projectId, target.path)
  const walker = new Walker(context, root)
  await walker.visit(target.path, basename(path))
  return { root, items: walker.items }
}

class Walker {
  readonly items: WalkedItem[] = []
  private readonly foldedPaths = new Set<string>()
  private totalBytes = 0

  constructor(
    private readonly context: WalkContext,
    private readonly root: string,
  ) {}

  async visit(projectPath: string, sharePath: string, listed?: Dirent): Promise<void> {
    this.context.check()
    this.claim(sharePath)
    if (this.items.length >= maxEntries) throw tooLarge('目录超过 100 个文件和目录，请选择更小的范围。')
    // Told from the listing: a link that loops, dangles or leads outside would fail as something else.
    if (listed?.isSymbolicLink()) throw unsharableLinkError()
    const place = await locate(this.context, this.root, projectPath)
    const status = await statusOf(place)
    const stamp = fileStamp(status)
    const entry = status.isDirectory()
      ? entryAt(sharePath, 'directory')
      : entryAt(sharePath, 'file', this.admit(status))
    this.items.push({ projectPath, stamp, entry })
    if (entry.kind === 'file') return
    for (const [name, child] of await this.childrenOf(place)) {
      await this.visitChild(projectPath ? `${projectPath}/${name}` : name, `${sharePath}/${name}`, child)
    }
    if (fileStamp(await statusOf(place)) !== stamp) throw sourceChanged()
  }

  private async visitChild(projectPath: string, sharePath: string, listed: Dirent): Promise<void> {
    const countBefore = this.items.length
    try {
      await this.visit(projectPath, sharePath, listed)
    } catch (error) {
      if (!hasErrorCode(error, ...toleratedCodes)) throw error
      this.context.check()
      if (countBefore >= maxEntries) throw tooManyNames()
      const unavailable = error instanceof DesktopError ? error.message : unreadable
      const stamp = `unavailable:${fieldsOf(error).code}`
      this.items.splice(countBefore, Infinity, { projectPath, stamp, unavailable, entry: entryAt(sharePath, 'file') })
    }
  }

  private claim(sharePath: string): void {
    const folded = foldedPathOf(sharePath)
    if (this.foldedPaths.has(folded))
      throw new DesktopError('SHARE_NAME_CONFLICT', '目录存在跨平台重名，请先调整名称。')
    this.foldedPaths.add(folded)
  }

  /** Returns the file's size. */
  private admit(status: Stats): number {
    if (!status.isFile()) throw new DesktopError('SHARE_UNSUPPORTED', '目录包含链接或特殊文件，请选择实际普通文件。')
    if (status.size > maxFileBytes) throw new DesktopError('SHARE_FILE_TOO_LARGE', '单文件最多 100 MiB，请缩小范围。')
    this.totalBytes += status.size
    if (this.totalBytes > maxTotalBytes) throw tooLarge('一次分享总量最多 1 GiB（1024 MiB），请缩小范围。')
    return status.size
  }

  /** Name by name, so that a folder of millions is refused after the first hundred. */
  private childrenOf(place: GuardedPath): Promise<[string, Dirent][]> {
    const { check, target } = this.context
    return withFolder(place, async folder => {
      // Two names that aren't UTF-8, as an old archive leaves them, can read the same, and would get the same id.
      const children = new Map<string, Dirent>()
      for await (const child of await opendir(folder.child('.'))) {
        check()
        if (target.hidden || !child.name.startsWith('.')) children.set(child.name, child)
        if (children.size > maxEntries) throw tooManyNames()
      }
      return [...children].sort(([one], [other]) => (one < other ? -1 : 1))
    })
  }
}

function foldedPathOf(sharePath: string): string {
  try {
    return portableShareName(sharePath)
  } catch (cause) {
    throw new DesktopError('SHARE_UNSUPPORTED', '名称或层级不支持跨平台分享。', undefined, { cause })
  }
}

function entryAt(path: string, kind: LocalEntry['kind'], size_bytes = 0): LocalEntry {
  return { id: `entry_${sha256Hex(path).slice(0, 32)}`, path, kind, size_bytes, content_sha256: null }
}

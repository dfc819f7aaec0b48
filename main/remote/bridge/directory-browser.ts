/*
 * Turns what a remote client names, by signed reference or typed path, into a real folder, and
 * lists the folders in it with references of their own. A reference carries the path itself and an
 * HMAC under the host's token, so nothing has to be remembered between requests. The signature
 * shows only that the path was issued under that token. The path still goes through `checked`,
 * since links, permissions and the folder itself may have changed since. `resolve` throws for a
 * folder that fails, while `list` leaves out such subfolders.
 */
import { createHmac, timingSafeEqual } from 'node:crypto'
import type { Dirent } from 'node:fs'
import { readdir, realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path, { basename, dirname, join } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import {
  browsingBound,
  type DirectoryListing,
  directoryError,
  expandRemoteDirectoryPath,
  opensAllProjects,
  type RemoteFolder,
  type RemoteScope,
  takesTypedPaths,
} from '../../../common/remote/index.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import { hasErrorCode } from '../../../lib/system-error.ts'

interface DirectoryBrowserDependencies {
  scope: RemoteScope
  projectRoots(): Promise<string[]>
  /**
   * Refuses by throwing, as its result isn't used.
   */
  validateWorkspace(path: string): Promise<void>
  /** Throws once the host has closed. */
  check(): void
}

const maxItems = 200

/**
 * A path through a file, a loop of links and an overlong name are reported like a missing folder.
 */
const isGone = (error: unknown) => hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'ELOOP', 'ENAMETOOLONG')
const isDenied = (error: unknown) => hasErrorCode(error, 'EACCES', 'EPERM')

/** Lets a remote client walk the folders that a host opens. Each is checked, whether it goes out or comes back. */
export class RemoteDirectoryBrowser {
  /**
   * Browsing starts here: at the scope's bound if it has one, or else at the user's home folder.
   */
  private readonly home: string

  constructor(private readonly dependencies: DirectoryBrowserDependencies) {
    this.home = browsingBound(dependencies.scope) ?? homedir()
  }

  /** Returns the real path of the folder that is named, or of the home folder. */
  async resolve(reference?: unknown, typed?: unknown): Promise<string> {
    this.dependencies.check()
    // An empty reference counts as none and leads home. An empty typed path doesn't, and goes on
    // to be expanded.
    if (typed === undefined || typed === null) return this.checked(reference ? this.open(reference) : this.home)
    if (reference) throw directoryError('请只指定一个保存位置。')
    return this.checked(expandRemoteDirectoryPath(typed, this.home, path))
  }

  async list(reference?: unknown, typed?: unknown): Promise<DirectoryListing> {
    const folder = await this.resolve(reference, typed)
    const roots = await this.roots()
    // The top of a file system is its own parent. A parent outside the bound fails the check, so
    // `parent_ref` becomes null and the client can't climb further.
    const parent = dirname(folder) === folder ? undefined : await this.findChecked(dirname(folder))
    const items = await this.subFolders(folder)
    // The host may have closed during the reads above, and must then send no listing.
    this.dependencies.check()
    return {
      ...this.describe(folder),
      roots,
      parent_ref: parent ? this.referenceTo(parent) : null,
      path_input: takesTypedPaths(this.dependencies.scope),
      items: items.slice(0, maxItems),
      truncated: items.length > maxItems,
    }
  }

  /**
   * The home folder comes first and has to pass, or the whole listing fails. A project's root that
   * doesn't pass is skipped, as is one whose real path is already there.
   */
  private async roots(): Promise<RemoteFolder[]> {
    const { scope, projectRoots } = this.dependencies
    const home = this.describe(await this.checked(this.home))
    const roots = [takesTypedPaths(scope) ? { ...home, name: '主目录' } : home]
    for (const root of opensAllProjects(scope) ? await projectRoots() : []) {
      const real = await this.findChecked(root)
      if (real && !roots.some(it => it.path === real)) roots.push(this.describe(real))
    }
    return roots
  }

  /** One more than a listing holds, if there are that many. */
  private async subFolders(folder: string): Promise<DirectoryListing['items']> {
    const items: DirectoryListing['items'] = []
    for (const { name } of await candidatesIn(folder)) {
      const real = await this.findChecked(join(folder, name))
      // `push` returns the new length, so the loop ends at 201 items. `list` sends 200 of them and
      // knows from the last that it has cut the list. Folders that fail don't count.
      if (real && items.push({ name, directory_ref: this.referenceTo(real) }) > maxItems) break
    }
    return items
  }

  /**
   * Links are resolved before the comparison: `cells/door` is inside by its name, yet may lead
   * elsewhere. Callers must use the path that is returned, since only that one was checked.
   */
  private async checked(folder: string): Promise<string> {
    const { scope, check, validateWorkspace } = this.dependencies
    check()
    try {
      const real = await realpath(folder)
      const bound = browsingBound(scope)
      // The bound may be reached through a link as well, so both sides are compared as real paths.
      if (bound !== undefined && !isInside(await realpath(bound), real)) {
        throw new DesktopError('REMOTE_SCOPE', '目录不在此电脑允许访问的范围内。')
      }
      await validateWorkspace(real)
      if (!(await stat(real)).isDirectory()) throw directoryError('请选择文件夹。')
      check()
      return real
    } catch (error) {
      if (isGone(error)) throw directoryError('文件夹不存在，请检查路径或选择其他位置。')
      throw isDenied(error) ? directoryError('电脑没有访问此文件夹的权限，请选择其他位置。') : error
    }
  }

  /** A folder that doesn't pass is only not offered. A host that has closed offers nothing. */
  private findChecked(folder: string): Promise<string | undefined> {
    return this.checked(folder).catch(() => void this.dependencies.check())
  }

  private describe(folder: string): RemoteFolder {
    // The base name of `/` is empty, so the path serves as the name.
    return { name: basename(folder) || folder, path: folder, directory_ref: this.referenceTo(folder) }
  }

  private referenceTo(folder: string): string {
    const named = Buffer.from(folder).toString('base64url')
    return `${named}.${this.sign(named).toString('base64url')}`
  }

  private open(reference: unknown): string {
    // Base64url has no dot, so a genuine reference splits into exactly two parts. Anything but a
    // string gives an empty signature, which fails on its length.
    const [named = '', signature = '', ...more] = typeof reference === 'string' ? reference.split('.') : []
    const given = Buffer.from(signature, 'base64url')
    const expected = this.sign(named)
    // `timingSafeEqual` throws for buffers of different lengths, so the lengths are compared
    // first.
    if (more.length > 0 || given.length !== expected.length || !timingSafeEqual(given, expected)) {
      throw directoryError('目录引用已失效，请重新选择。')
    }
    return Buffer.from(named, 'base64url').toString()
  }

  private sign(text: string): Buffer {
    return createHmac('sha256', this.dependencies.scope.host_token).update(text).digest()
  }
}

async function candidatesIn(folder: string): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(error => {
    if (isGone(error)) throw directoryError('文件夹已不可用，请重新选择。')
    throw isDenied(error) ? directoryError('电脑没有读取此文件夹的权限，请选择其他位置。') : error
  })
  // A link is kept whatever it leads to, since its entry doesn't tell, and `checked` decides
  // later. Sorting comes before the limit, so a cut list holds the first names.
  return entries
    .filter(entry => !entry.name.startsWith('.') && (entry.isDirectory() || entry.isSymbolicLink()))
    .sort((a, b) => a.name.localeCompare(b.name))
}

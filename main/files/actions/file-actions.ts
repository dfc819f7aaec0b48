/*
 * Carries out a single request on a project's file or folder and returns its result. `perform` has
 * the path guarded first, then hands the guarded path to the reader, the saver, a host callback or
 * `change`. Listings branch off before that, because their errors are sorted out in a place of
 * their own. Some system error codes are replaced by errors with a code and a message for the
 * user, and the rest pass through unchanged.
 */
import { lstat, mkdir, writeFile } from 'node:fs/promises'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import type { Fence } from '../../../common/fence.ts'
import type { FileActionRequest } from '../../../common/files/index.ts'
import { hasErrorCode } from '../../../lib/system-error.ts'
import { type GuardedPath, rootUnavailableError, withEntry, withFolder } from '../guarded-path.ts'
import { copyEntry } from './copy-entry.ts'
import { diskStampOf } from './disk-stamp.ts'
import { FolderListings, type FolderListingsDependencies } from './folder-listings.ts'
import { checkTarget, moveEntry, respellEntry, targetExistsError } from './move-entry.ts'
import { PreviewReader, type PreviewReaderDependencies } from './preview-reader.ts'
import { saveText } from './save-text.ts'

/**
 * Recovery requests are ruled out by type, so the default case of `perform` is left to `change`.
 */
export type ProjectFileRequest = Exclude<FileActionRequest, { kind: 'recovery' }>

/**
 * The optional callbacks are looked up when a request needs one. A host without them can still
 * build `FileActions`, and such a request then fails as an invalid action.
 */
export interface ActionDependencies extends PreviewReaderDependencies, FolderListingsDependencies {
  /** Asks the user, and then `check`, before it moves anything. */
  trash?(path: string, check: () => Promise<void>): Promise<void>
  reveal?(path: string): Promise<void>
  external?(path: string): Promise<void>
}

interface FileActionsDependencies extends ActionDependencies {
  guard(projectId: string, path: string, forCreate?: boolean): Promise<GuardedPath>
}

const invalidActionError = () => invalidInput('无效操作。')
const folderMissingError = () => new DesktopError('DIRECTORY_NOT_FOUND', '目录已删除、移动或不再是文件夹。')

/** Does one action. Whose turn it is has been settled by `ActionOrder`. */
export class FileActions {
  private readonly listings: FolderListings
  private readonly reader: PreviewReader

  constructor(private readonly dependencies: FileActionsDependencies) {
    this.listings = new FolderListings(dependencies)
    this.reader = new PreviewReader(dependencies)
  }

  /**
   * Resolves with null where an action has nothing to report, whatever the callback or change
   * resolved with.
   */
  async perform(request: ProjectFileRequest, fence: Fence): Promise<unknown> {
    if (request.kind === 'list') return this.list(request)
    const { projectId, path } = request
    // The path of a create names something that isn't there yet, so only that kind is guarded with
    // `forCreate`. For the others, the guard's own error reaches the caller.
    const guarded = await (request.kind === 'create'
      ? this.guardNew(projectId, path)
      : this.dependencies.guard(projectId, path))
    switch (request.kind) {
      case 'stat': {
        const status = await withEntry(guarded, path => lstat(path))
        return { diskStamp: diskStampOf(status), size: status.size }
      }
      case 'read':
        return this.reader.read(guarded, request)
      case 'save':
        return saveText(guarded, request)
      case 'reveal':
        return this.callback('reveal')(guarded.path).then(() => null)
      case 'external':
        return this.openExternally(guarded).then(() => null)
      default:
        return this.change(guarded, request, fence).then(() => null)
    }
  }

  private async list(request: Extract<ProjectFileRequest, { kind: 'list' }>) {
    const { projectId, path } = request
    try {
      // The inner `await` matters: without it, a rejection of `page` would leave this method
      // without passing the catch below.
      return await this.listings.page(await this.dependencies.guard(projectId, path), request)
    } catch (error) {
      if (hasErrorCode(error, 'EACCES', 'EPERM')) {
        throw new DesktopError('DIRECTORY_ACCESS_DENIED', '没有权限读取目录，请检查访问权限。')
      }
      if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR')) throw error
      // Tells a lost root from a lost folder. An empty path is the root itself, so no second look
      // is needed; for `docs`, the root is opened again, and only if that works is the folder
      // alone reported as gone.
      if (!path || !(await this.hasRoot(projectId))) throw rootUnavailableError()
      throw folderMissingError()
    }
  }

  /** The user types the name, perhaps with a slash, or the folder has gone since it was listed. */
  private guardNew(projectId: string, path: string): Promise<GuardedPath> {
    return this.dependencies.guard(projectId, path, true).catch(error => {
      throw hasErrorCode(error, 'ENOENT', 'ENOTDIR') ? folderMissingError() : error
    })
  }

  private hasRoot(projectId: string): Promise<boolean> {
    return this.dependencies
      .guard(projectId, '')
      .then(root => withFolder(root, async () => true))
      .catch(() => false)
  }

  private async openExternally({ path }: GuardedPath): Promise<void> {
    // A missing callback throws before there is a promise to catch, so it stays an invalid action
    // and doesn't become OPEN_FAILED.
    await this.callback('external')(path).catch(cause => {
      throw new DesktopError('OPEN_FAILED', '系统无法打开此文件。', undefined, { cause })
    })
  }

  private async change(source: GuardedPath, request: ProjectFileRequest, fence: Fence): Promise<void> {
    if (source.path === source.root) throw new DesktopError('ROOT_PROTECTED', '不能修改或移除项目根目录。')
    if (request.kind === 'create') {
      // Both ways refuse an existing name with EEXIST: `mkdir` because it isn't recursive,
      // `writeFile` because of `wx`. Nothing is overwritten, even if the name appeared a moment
      // ago.
      const make = (path: string) => (request.directory === true ? mkdir(path) : writeFile(path, '', { flag: 'wx' }))
      return withEntry(source, make).catch(error => {
        throw hasErrorCode(error, 'EEXIST') ? targetExistsError() : error
      })
    }
    if (request.kind === 'trash') {
      // The question may stand for minutes, in which a folder on the way can become a link.
      return this.callback('trash')(source.path, () => withEntry(source, async () => fence.check()))
    }
    if (!('target' in request) || request.target === undefined) throw invalidActionError()
    const target = await this.guardNew(request.projectId, request.target)
    // This must come before `checkTarget`. On a disk that ignores case, `a.txt` is found under
    // `A.txt`, and the check would report the target as taken. A copy skips it, since respelling
    // would rename the original.
    if (request.kind !== 'copy' && (await respellEntry(source, target))) return
    await checkTarget(source, target)
    await (request.kind === 'copy' ? copyEntry(source.path, target.path) : moveEntry(source, target))
  }

  /**
   * The function is taken off the dependencies and called without them, so a host's callback can't
   * rely on `this`.
   */
  private callback<Name extends 'trash' | 'reveal' | 'external'>(name: Name) {
    const callback = this.dependencies[name]
    if (!callback) throw invalidActionError()
    return callback
  }
}

/*
 * Decides whether one path may be registered as a deliverable. The path is resolved through its
 * links, compared with the real directory, examined, opened and read, and the identity and
 * location are tested again after opening because the file system can change between the steps.
 * `progress` is shared and mutable: each step writes its name there first, so that a thrown error
 * can be reported with the step it came from.
 */
import type { Stats } from 'node:fs'
import { type FileHandle, realpath, stat } from 'node:fs/promises'
import { basename, dirname, resolve } from 'node:path'
import type { Deliverable } from '../../../../common/conversation/index.ts'
import { openWithoutFollowing } from '../../../../lib/files/read-bounded.ts'
import { isInside } from '../../../../lib/files/walk-inside.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { type DeliverableError, type Problem, problems, systemProblem } from './deliverable-errors.ts'

/**
 * Bounds the walk up the parent folders in `systemCodeOf`.
 */
const maxAncestors = 64

type Progress = Pick<DeliverableError, 'operation' | 'resolvedPath'>
export type Inspection = { file: Deliverable } | { error: Omit<DeliverableError, 'index'> }

/** Proves that a path names a regular file inside the directory by reading its first byte. It never throws. */
export async function inspectDeliverable(
  inputPath: string,
  directory: string,
  check: () => Promise<void>,
): Promise<Inspection> {
  const progress: Progress = { operation: 'path' }
  const outcome = await findProblem(inputPath, directory, progress, check).catch(async error =>
    systemProblem(await systemCodeOf(error, directory, progress)),
  )
  // A string is the real path, so a link `alias` to `report.md` is listed under the name
  // `report.md`.
  if (typeof outcome === 'string') return { file: { path: outcome, name: basename(outcome) } }
  return { error: { inputPath, ...progress, ...outcome } }
}

function isLocalPath(path: string): boolean {
  if (path === '' || path.includes('\0') || path.startsWith('~')) return false
  // A scheme such as `https:` is refused. A drive letter looks like a scheme as well, so Windows
  // lets `C:\a` or `C:/a` through, but not `C:a`, which depends on the drive's current folder.
  return !/^[a-z][a-z0-9+.-]*:/i.test(path) || (process.platform === 'win32' && /^[a-z]:[/\\]/i.test(path))
}

/** Returns the real path when there is no problem. */
async function findProblem(
  inputPath: string,
  directory: string,
  progress: Progress,
  check: () => Promise<void>,
): Promise<Problem | string> {
  if (!isLocalPath(inputPath)) return problems.invalidPath
  const given = resolve(directory, inputPath)
  progress.operation = 'realpath'
  // Set before the call that may fail: `systemCodeOf` starts its walk from this path.
  progress.resolvedPath = given
  // Both sides are resolved. If the directory itself is reached through a link, its files would
  // otherwise seem to lie outside it.
  const [root, path] = await Promise.all([realpath(directory), realpath(given)])
  progress.operation = 'scope'
  progress.resolvedPath = path
  if (!isInside(root, path)) return problems.outside

  progress.operation = 'stat'
  const status = await stat(path)
  if (!status.isFile()) return problems.notAFile
  progress.operation = 'open'
  const file = await openWithoutFollowing(path)
  try {
    progress.operation = 'fstat'
    // Compares the opened file with the one examined by `stat`, by device and inode, since the
    // path could have been given another file in between.
    const problem = await findSwap(file, status)
    if (problem) return problem
    progress.operation = 'scope'
    // Catches a link or folder that was redirected after the scope test.
    if ((await realpath(given)) !== path) return problems.moved
    progress.operation = 'read'
    await check()
    // An empty file passes: reading zero bytes is no error, only a failed read is.
    await file.read(Buffer.alloc(1), 0, 1, 0)
    return path
  } finally {
    await close(file, progress)
  }
}

async function findSwap(file: FileHandle, before: Stats): Promise<Problem | undefined> {
  const opened = await file.stat()
  if (!opened.isFile()) return problems.openedNoFile
  return opened.dev === before.dev && opened.ino === before.ino ? undefined : problems.replaced
}

async function close(file: FileHandle, progress: Progress): Promise<void> {
  try {
    await file.close()
  } catch (error) {
    // Thrown from a `finally`, this replaces the path or problem already found, so the step has to
    // be renamed to match.
    progress.operation = 'close'
    throw error
  }
}

/** Windows reports a file in the place of a folder as a missing path. */
async function systemCodeOf(error: unknown, directory: string, progress: Progress): Promise<string | undefined> {
  const { code } = fieldsOf(error)
  // Only a missing path during `realpath` is ambiguous; other codes are passed on as they are.
  if (code !== 'ENOENT' || progress.operation !== 'realpath') return typeof code === 'string' ? code : undefined
  let ancestor = dirname(progress.resolvedPath ?? directory)
  for (let level = 0; level < maxAncestors && isInside(directory, ancestor); level++) {
    const status = await stat(ancestor).catch(() => undefined)
    // The nearest existing ancestor settles it. For `report.md/a` that is the file `report.md`,
    // hence ENOTDIR; for `new/a.md` without a folder `new` it is the directory above, hence
    // ENOENT.
    if (status) return status.isDirectory() ? code : 'ENOTDIR'
    ancestor = dirname(ancestor)
  }
  return code
}

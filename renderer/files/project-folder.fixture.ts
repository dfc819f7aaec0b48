/*
 * Answers the desktop's file requests from a map of paths, so that workbench tests need no disk.
 * Reads, saves and moves work on the same entries that a test changes directly through `write` and
 * `remove`, which is how a change from outside is played. Refusals carry the error codes that the
 * workbench tells apart, such as a conflict or an existing target.
 */
import { DesktopError } from '../../common/errors/index.ts'
import type { EditRecoveryDocuments, ProjectFileListPage, ProjectPreviewFile } from '../../common/files/index.ts'
import type { FileTreeView } from '../../common/workbench/index.ts'
import { directoryOf, isAtOrBelow, nameOf, stepsTo } from '../../lib/pure/text/project-paths.ts'
import type { FakeDesktop } from '../../tests/support/window/fake-desktop.ts'

/**
 * With 450 entries, offset 0 gives 200 as the next offset, 200 gives 400, and 400 gives null.
 */
const pageSize = 200

/** A project's files in memory, behind the desktop's file channels. */
export class FakeProjectFolder {
  /** Null is a directory. */
  private readonly entries = new Map<string, ProjectPreviewFile | null>()
  /**
   * Makes each disk stamp new, even when the same text is written again.
   */
  private writes = 0
  recovery: EditRecoveryDocuments = {}
  treeView: FileTreeView = { expanded: { '': true }, selected: '', scrollTop: 0, hidden: false }

  constructor(private readonly fake: FakeDesktop) {
    this.serve()
  }

  /** Also undoes whatever a test has answered in its place. */
  serve(): void {
    // For actions that answer with null once the work is done. An error thrown by the work still
    // refuses the request.
    const done = (work: () => unknown) => {
      work()
      return null
    }
    // A request without a view only reads the stored one. `recovery` below works the same way.
    this.fake.answer('vrd:file-tree-view', ({ view }) => {
      this.treeView = view ?? this.treeView
      return this.treeView
    })
    this.fake.answerKinds('vrd:file-action', {
      list: ({ path, offset = 0, hidden = false }) => this.list(path, offset, hidden),
      read: ({ path }) => this.read(path),
      // The stamp comes from `read`, so a missing file is refused here too.
      stat: ({ path }) => ({ diskStamp: this.read(path).diskStamp, size: 0 }),
      save: ({ path, text, version }) => {
        // A save must name the version it started from. If the text went from "a" to "b"
        // meanwhile, "version of a" no longer matches and nothing is written. A deleted file is
        // refused by `read` before that.
        if (this.read(path).version !== version) throw new DesktopError('FILE_CONFLICT', '磁盘文件已变化。')
        return this.write(path, text)
      },
      create: ({ path, directory }) => done(() => this.create(path, directory)),
      trash: ({ path }) => done(() => this.remove(path)),
      copy: ({ path, target }) => done(() => this.copy(path, target)),
      move: ({ path, target }) => done(() => this.move(path, target)),
      rename: ({ path, target }) => done(() => this.move(path, target)),
      recovery: ({ documents }) => {
        this.recovery = documents ?? this.recovery
        return this.recovery
      },
    })
  }

  write(path: string, text: string, more: Partial<ProjectPreviewFile> = {}): ProjectPreviewFile {
    // The folders above the file become entries of their own, because `list` finds only what has
    // an entry.
    for (const directory of stepsTo(directoryOf(path))) this.entries.set(directory, null)
    // The version follows the text and the stamp follows the count: writing "a" twice gives one
    // version but two stamps. `more` is spread last and can override both.
    const stamps = { version: `version of ${text}`, diskStamp: `stamp ${++this.writes}` }
    const file: ProjectPreviewFile = {
      path,
      name: nameOf(path),
      kind: 'text',
      text,
      editable: true,
      ...stamps,
      ...more,
    }
    this.entries.set(path, file)
    return file
  }

  textOf(path: string): string | undefined {
    // Undefined for a directory as well as for a missing path.
    return this.entries.get(path)?.text
  }

  remove(top: string): void {
    // Takes a directory's whole content with it. A Map allows deleting while its keys are walked.
    for (const path of this.entries.keys()) if (isAtOrBelow(path, top)) this.entries.delete(path)
  }

  private read(path: string): ProjectPreviewFile {
    const file = this.entries.get(path)
    // A directory's null is refused just like a missing entry.
    if (!file) throw new DesktopError('UNAVAILABLE', '操作未完成。')
    return file
  }

  private list(directory: string, offset: number, hidden: boolean): ProjectFileListPage {
    // The empty path is the project's root, which needs no entry.
    if (directory && !this.entries.has(directory)) throw new DesktopError('DIRECTORY_NOT_FOUND', '目录已删除。')
    const all = [...this.entries]
      .filter(([path]) => directoryOf(path) === directory && (hidden || !nameOf(path).startsWith('.')))
      .map(([path, file]) => ({ path, name: nameOf(path), kind: file ? ('file' as const) : ('directory' as const) }))
    const end = offset + pageSize
    return { entries: all.slice(offset, end), nextOffset: end < all.length ? end : null, total: all.length }
  }

  private create(path: string, directory: boolean): void {
    this.refuseExisting(path)
    if (directory) this.entries.set(path, null)
    else this.write(path, '')
  }

  private copy(from: string, to: string): void {
    this.refuseExisting(to)
    // Walks a snapshot, since a Map also visits entries added during the walk: copying a folder
    // into itself would go on without end.
    for (const [old, file] of [...this.entries]) {
      // From "docs" to "notes", "docs/a.md" becomes "notes/a.md". For paths outside `from` the
      // result is meaningless and goes unused.
      const path = to + old.slice(from.length)
      if (isAtOrBelow(old, from)) this.entries.set(path, file && { ...file, path, name: nameOf(path) })
    }
  }

  private move(from: string, to: string): void {
    // An existing target makes the copy throw first, so the source is still there after a refusal.
    this.copy(from, to)
    this.remove(from)
  }

  private refuseExisting(path: string): void {
    if (this.entries.has(path)) throw new DesktopError('FILE_EXISTS', '目标已经存在，未覆盖。')
  }
}

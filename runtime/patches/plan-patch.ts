import type { BigIntStats } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import type { FileChange } from '../../common/runtime/index.ts'
import { isInside } from '../../lib/files/walk-inside.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { unlessMissing } from '../../lib/system-error.ts'
import { type Confinement, refuseHidden } from '../sandbox/confinement.ts'
import { applyHunks } from './apply-hunks.ts'
import { type FileEdit, PatchError } from './parse-patch.ts'
import { readEntry, statusOf, textLimitBytes } from './read-entry.ts'

export interface PlannedFile {
  /** No folder in it is a link. */
  path: string
  /** What was there when the plan was made. */
  before: BigIntStats | undefined
  /** What will be there; nothing when the file is removed. */
  after: { text: string; mode?: number } | undefined
}

export interface PatchPlan {
  /** For the user. They name where the bytes really go, so that a link can't disguise what is approved. */
  changes: FileChange[]
  files: PlannedFile[]
}

/** Works out everything that a patch would do, and touches nothing. */
export async function planPatch(edits: FileEdit[], cwd: string, confinement?: Confinement): Promise<PatchPlan> {
  const draft = new Draft(cwd, confinement)
  const changes: FileChange[] = []
  for (const edit of edits) changes.push(await draft.apply(edit))
  return { changes, files: draft.files() }
}

/** The disk as it will be, so that an edit sees what the edits before it did. */
class Draft {
  private readonly planned = new Map<string, PlannedFile>()

  constructor(
    private readonly cwd: string,
    private readonly confinement: Confinement | undefined,
  ) {}

  files(): PlannedFile[] {
    return [...this.planned.values()].filter(file => file.before || file.after)
  }

  apply(edit: FileEdit): Promise<FileChange> {
    if (edit.type === 'add') return this.add(edit.path, edit.content)
    return edit.type === 'delete' ? this.delete(edit.path) : this.update(edit)
  }

  private async add(name: string, text: string): Promise<FileChange> {
    const path = await this.entryPath(name)
    await this.create(path, text)
    return { path, kind: { type: 'add' }, diff: text }
  }

  private async delete(name: string): Promise<FileChange> {
    const path = await this.entryPath(name)
    const { text = '' } = await this.read(path)
    this.set(path, undefined)
    return { path, kind: { type: 'delete' }, diff: text }
  }

  private async update({ path: name, moveTo, hunks }: FileEdit & { type: 'update' }): Promise<FileChange> {
    const entry = await this.entryPath(name)
    const path = moveTo || this.planned.has(entry) ? entry : await followLinks(entry)
    const { text: original, mode } = await this.read(path)
    if (original === undefined) {
      throw new PatchError(
        `${path} is not a plain UTF-8 text file of at most ${textLimitBytes / MiB} MiB. Use a command.`,
      )
    }
    const { text, diff } = applyHunks(name, original, hunks)
    const target = moveTo ? await this.entryPath(moveTo) : path
    if (target === path) {
      this.set(path, { text, mode })
      return { path, kind: { type: 'update', move_path: null }, diff }
    }
    await this.create(target, text, mode)
    this.set(path, undefined)
    return { path, kind: { type: 'update', move_path: target }, diff }
  }

  private async create(path: string, text: string, mode?: number): Promise<void> {
    refuseHidden(this.confinement, path)
    const planned = this.planned.get(path)
    if (planned ? planned.after : await statusOf(path)) {
      throw new PatchError(`${path} already exists. Update it, or delete it earlier in the same patch to replace it.`)
    }
    const nested = this.files().find(file => file.after && (isInside(file.path, path) || isInside(path, file.path)))
    if (nested) throw new PatchError(`${path} and ${nested.path} cannot both be files.`)
    this.set(path, { text, mode: mode ?? (planned?.before?.isFile() ? modeOf(planned.before) : undefined) })
  }

  private async read(path: string): Promise<{ text?: string; mode?: number }> {
    refuseHidden(this.confinement, path)
    const planned = this.planned.get(path)
    if (planned?.after) return planned.after
    const entry = planned ? undefined : await readEntry(path)
    if (!entry) throw new PatchError(`${path} does not exist.`)
    const { status: before, text } = entry
    if (before.isDirectory()) throw new PatchError(`${path} is a folder.`)
    // Replacing a file needs only the right to its folder, but whoever protected the file meant its content.
    if ((modeOf(before) & 0o222) === 0) throw new PatchError(`${path} is write-protected.`)
    this.planned.set(path, { path, before, after: undefined })
    return { text, mode: modeOf(before) }
  }

  private set(path: string, after: PlannedFile['after']): void {
    this.planned.set(path, { path, before: this.planned.get(path)?.before, after })
  }

  /** The last name stays as it is: deleting a link must not delete what it points to. */
  private async entryPath(name: string): Promise<string> {
    const path = resolve(this.cwd, name)
    return join(await followLinks(dirname(path)), basename(path))
  }
}

const modeOf = (status: BigIntStats) => Number(status.mode) & 0o777

/** The real path of something that may not exist yet. */
async function followLinks(path: string): Promise<string> {
  return (await unlessMissing(realpath(path))) ?? join(await followLinks(dirname(path)), basename(path))
}

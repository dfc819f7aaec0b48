/*
 * Asks again and again until a path is accepted or the user cancels. Each round draws a view from
 * the current folder, the proposed name and the last refusal, then applies the returned action to
 * them. `accepts` and `makeFolder` don't throw for a bad path: they leave a problem for the next
 * view.
 */
import { mkdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve, sep } from 'node:path'
import type { FileDialogRequest } from '../systems/operating-system.ts'
import type { PathChooserAction, PathChooserView } from '../wire/dialog-helper.ts'
import { words } from '../wire/words.ts'
import { kindOf, listFolder } from './folder-listing.ts'
import { startingPoint } from './starting-point.ts'

interface PathChooserDependencies {
  /** Shows the view and returns what the user does next. */
  ask(view: PathChooserView): Promise<PathChooserAction>
  /**
   * Asked only when saving to a path that exists and isn't a folder.
   */
  mayReplace(name: string): Promise<boolean>
}

/** The shell's dialog for a folder or a file to save: a file input can name neither an empty folder nor a new file. */
export class PathChooser {
  private readonly saving: boolean
  private folder = ''
  private name = ''
  /**
   * `typed` keeps the rejected path in the next view. Without it, the view shows the current
   * folder and name.
   */
  private refusal: { typed?: string; problem: string } | undefined

  constructor(
    private readonly request: FileDialogRequest,
    private readonly dependencies: PathChooserDependencies,
  ) {
    this.saving = request.kind === 'save'
  }

  async run(): Promise<string | undefined> {
    const start = await startingPoint(this.request.defaultPath)
    this.folder = start.folder
    this.name = this.saving ? start.name : ''
    for (;;) {
      const action = await this.dependencies.ask(await this.view())
      // The view has used it by now, so each problem is shown once.
      this.refusal = undefined
      if (action.kind === 'cancel') return undefined
      if (action.kind === 'make-folder') await this.makeFolder(action.name)
      else if (action.kind === 'open') this.folder = action.path
      else {
        // `~/a.csv` starts in the home folder, `~old` is an ordinary name. An absolute path
        // replaces the current folder, a relative one continues it.
        const path = resolve(this.folder, action.path.replace(/^~(?=$|[/\\])/, homedir))
        if (await this.accepts(path)) return path
      }
    }
  }

  private async view(): Promise<PathChooserView> {
    const { request, folder, saving } = this
    const showHidden = request.kind !== 'save' && request.showHidden === true
    const rules = { showFiles: saving, showHidden, filters: request.filters ?? [] }
    // An unreadable folder is shown as empty with a problem, so the user can still move on from
    // it.
    const entries = await listFolder(folder, rules).catch(() => undefined)
    // Without a name, a save path ends in a separator. The root is its own `dirname` and has no
    // parent.
    return {
      title: request.title,
      acceptLabel: request.buttonLabel ?? (saving ? words.save : words.choose),
      path: this.refusal?.typed ?? (saving ? join(folder, this.name || sep) : folder),
      parent: dirname(folder) === folder ? null : dirname(folder),
      entries: entries ?? [],
      problem: this.refusal?.problem ?? (entries ? '' : words.unreadableFolder),
    }
  }

  private async makeFolder(name: string): Promise<void> {
    const path = join(this.folder, name)
    try {
      await mkdir(path)
      this.folder = path
    } catch {
      this.refusal = { problem: words.folderNotMade }
    }
  }

  private async accepts(path: string): Promise<boolean> {
    if ((await kindOf(this.saving ? dirname(path) : path)) !== 'folder') {
      this.refusal = { typed: path, problem: words.noSuchFolder }
      return false
    }
    if (!this.saving) return true
    const kind = await kindOf(path)
    // Naming a folder while saving enters it and keeps the name: `run 2` turns `new.csv` into `run
    // 2/new.csv`.
    this.folder = kind === 'folder' ? path : dirname(path)
    if (kind === 'folder') return false
    this.name = basename(path)
    return kind === 'missing' || this.dependencies.mayReplace(this.name)
  }
}

import { newId } from '../../../lib/pure/clock.ts'
import { Store } from '../../base/index.ts'
import type { WorkbenchStore } from '../workbench/workbench-store.ts'
import type { SidebarProjectEntry } from './project-entries.ts'

/** However often the dialog is confirmed, its `key` creates one project. */
type Purpose = { kind: 'project'; key: string; cloud?: { computerId?: string } } | { kind: 'projectRename'; id: string }

type ProjectDialog = Purpose & { name: string; path: string }

interface ProjectDialogsDependencies {
  workbench: WorkbenchStore
  prepareToLeave: () => Promise<boolean>
  onCreated: () => void
}

/** The page's dialog for a new project or for a project's name. */
export class ProjectDialogsStore extends Store<{ dialog: ProjectDialog | null }> {
  constructor(private readonly dependencies: ProjectDialogsDependencies) {
    super({ dialog: null })
  }

  async startNew(): Promise<void> {
    if (await this.dependencies.prepareToLeave()) this.open({ kind: 'project', name: '', path: '', key: newId() })
  }

  /** Without a computer, on a new one. */
  startNewInCloud(computerId?: string): void {
    this.open({ kind: 'project', name: '', path: '', key: newId(), cloud: { computerId } })
  }

  startRename({ id, name, subtitle }: SidebarProjectEntry): void {
    this.open({ kind: 'projectRename', id, name, path: subtitle })
  }

  edit(fields: { name?: string; path?: string }): void {
    if (this.state.dialog) this.set({ dialog: { ...this.state.dialog, ...fields } })
  }

  async confirm(): Promise<void> {
    const { workbench, onCreated } = this.dependencies
    const { dialog } = this.state
    if (!dialog) return
    const { name, path } = dialog
    const isDone = await workbench.execute(
      dialog.kind === 'project'
        ? { kind: 'projectCreate', path, name, key: dialog.key }
        : { kind: 'projectUpdate', id: dialog.id, name },
    )
    if (!isDone) return
    this.set({ dialog: null })
    if (dialog.kind === 'project') onCreated()
  }

  cancel(): void {
    this.dependencies.workbench.setError('')
    this.set({ dialog: null })
  }

  /** The dialog shows the workbench's failure, and an earlier one isn't its own. */
  private open(dialog: ProjectDialog): void {
    this.dependencies.workbench.setError('')
    this.set({ dialog })
  }
}

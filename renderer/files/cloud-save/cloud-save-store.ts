/*
 * Takes a cloud save from the chosen path to its outcome. startCloudSave settles unsaved edits and
 * sets pickingFor, which opens the folder picker; runCloudSave then sends the request to the
 * desktop and stores what came back. A retry builds a new request from the stored one and runs it
 * the same way. The busy flag in save is the shared lock: while it is set no other save starts and
 * close does nothing.
 */
import type { FolderSaveResult, SaveLocalAction } from '../../../common/drive/index.ts'
import type { ErrorCode, ErrorDetails } from '../../../common/errors/index.ts'
import { textOf } from '../../../lib/pure/records.ts'
import { isAtOrBelow } from '../../../lib/pure/text/project-paths.ts'
import { askDesktop, Store } from '../../base/index.ts'
import type { DocumentStore } from '../documents/document-store.ts'
import type { EditRecovery } from '../editing/edit-recovery.ts'
import type { EditingStore } from '../editing/editing-store.ts'
import type { FileAccess } from '../file-access.ts'
import type { FileTreeStore } from '../tree/file-tree-store.ts'

type SaveRequest = Omit<SaveLocalAction, 'kind' | 'projectId'>

/** A save that was asked for, and what has come of it. */
export interface CloudSaveState {
  request: SaveRequest
  /**
   * While this is true there is no outcome yet. The answer then brings one of refusal, result or
   * taskId.
   */
  busy: boolean
  refusal?: { message: string; code: ErrorCode; details?: ErrorDetails }
  result?: FolderSaveResult
  taskId?: string
}

export type RetryOption = { createVersion: true } | { destinationName?: string }

interface CloudSaveDependencies {
  access: FileAccess
  documents: DocumentStore
  editing: EditingStore
  recovery: EditRecovery
  tree: FileTreeStore
}

/** Copies a file, a folder or the whole project into the drive, one at a time. */
export class CloudSaveStore extends Store<{ pickingFor: string | null; save: CloudSaveState | null }> {
  constructor(private readonly dependencies: CloudSaveDependencies) {
    super({ pickingFor: null, save: null })
  }

  /** The empty path stands for the whole project. */
  startCloudSave(path: string): Promise<void> {
    const { access, documents, editing, recovery } = this.dependencies
    return access.runFileCommand(async () => {
      if (this.state.save?.busy) throw new Error('请等待当前云盘保存完成。')
      if (recovery.isRestoring) throw new Error('正在恢复文件编辑，请稍后再保存到云盘。')
      const unsaved = documents.dirtyTabs.filter(tab => path === '' || isAtOrBelow(tab.path, path))
      if (unsaved.length > 0 && !window.confirm('当前文件有未保存内容，先保存后再上传到云盘？')) return
      // The picker opens only after these saves, one by one, so a save that rejects stops the
      // command before pickingFor is set.
      for (const tab of unsaved) await editing.saveTab(tab.path)
      this.set({ pickingFor: path })
    })
  }

  async runCloudSave(request: SaveRequest): Promise<void> {
    const { access, tree } = this.dependencies
    if (this.state.save?.busy) return
    // There is no await between the busy check and this line, so two quick calls can't both get
    // through.
    this.set({ pickingFor: null, save: { request, busy: true } })
    const action = { kind: 'save-local', projectId: access.projectId, ...request } as const
    const answer = await askDesktop(() => access.desktop.cloudTransfer(action), '保存未完成，请重试。')
    if (!answer.ok) return this.set({ save: { request, busy: false, refusal: answer } })
    const outcome = answer.value.kind === 'folder-save' ? { result: answer.value } : { taskId: answer.value.taskId }
    this.set({ save: { request, busy: false, ...outcome } })
    // The outcome is already on show, so the user doesn't wait for the tree. A store that ended
    // during the save leaves the tree alone.
    if (!this.ended) await tree.refreshTree()
  }

  async retryCloudSave(option: RetryOption = {}): Promise<void> {
    if (!this.state.save) return
    const { request, refusal } = this.state.save
    const { sourcePath, parentId } = request
    // The ids of the taken file are read from the refusal now, since runCloudSave replaces save
    // and drops it. A version goes without a name; a retry with no option repeats the old name.
    const change =
      'createVersion' in option
        ? {
            versionNodeId: textOf(refusal?.details?.existing_node_id),
            expectedVersionId: textOf(refusal?.details?.expected_version_id),
          }
        : { destinationName: option.destinationName ?? request.destinationName }
    await this.runCloudSave({ sourcePath, parentId, ...change })
  }

  close(): void {
    if (!this.state.save?.busy) this.set({ pickingFor: null, save: null })
  }
}

/*
 * Carries out what the user asks for on nodes, through the drive's API or the desktop bridge. The
 * work is handed to `page.operations`, which drops it if another operation runs and shows the text
 * of whatever it throws. That is why failures are thrown here and not returned. Steps that follow
 * an awaited request run only once it has succeeded, so a refused rename or move leaves its dialog
 * open.
 */
import type { DriveNode } from '../../../common/drive/index.ts'
import { announceFileDraftNavigation, askDesktop, refusalCode, valueOrThrow } from '../../base/index.ts'
import { selectPath } from '../listing/listing-store.ts'
import type { BinAction, FolderSharing } from '../nodes/drive-api.ts'
import { type DrivePath, folderIdOf, referencePath } from '../nodes/drive-path.ts'
import type { DrivePageDependencies, DrivePageStore } from './drive-page-store.ts'

const moveRefusals: Record<string, string> = {
  CLOUD_NAME_EXISTS: '目标目录存在同名项目，请选择其他目录。',
  CLOUD_FOLDER_CYCLE: '不能移动到自身或子文件夹。',
  CLOUD_BATCH_NESTED: '请只选择最外层的文件夹。',
  CLOUD_PERMISSION_DENIED: '当前项目或目标目录没有编辑权限。',
  CLOUD_MOVE_ROOT_OWNER: '共享项目只能移动到有编辑权限的文件夹。',
  CLOUD_NODE_NOT_FOUND: '部分项目已不可访问，请刷新文件列表。',
}

interface NodeCommandsDependencies extends DrivePageDependencies {
  page: DrivePageStore
}

/** What the user can do to the drive's nodes. Each runs as an operation of the page, which shows its failure. */
export class NodeCommands {
  constructor(private readonly dependencies: NodeCommandsDependencies) {}

  /** Renames the node, or without one makes a folder in the folder that is shown. */
  saveName(node: DriveNode | undefined, name: string, sharing?: FolderSharing): Promise<void> {
    const { api, page } = this.dependencies
    return page.operations.runDriveOperation(async () => {
      // The current folder is read when the operation runs, not when the dialog was opened.
      await (node ? api.rename(node.id, name) : api.createFolder(name, this.currentFolderId, sharing))
      if (node) page.followRename(node.id, name)
      page.showDialog(undefined)
      // The refresh isn't awaited, so the page stops being busy without waiting for the new
      // listing.
      void page.refresh()
    })
  }

  move(nodes: readonly DriveNode[], parentId: string | null): Promise<void> {
    const { api, page } = this.dependencies
    const nodeIds = nodes.map(({ id }) => id)
    return page.operations.runDriveOperation(async () => {
      await api.move(nodeIds, parentId).catch(cause => {
        // A code from the table gets its own text, such as CLOUD_FOLDER_CYCLE for a folder moved
        // into itself. Any other failure, or one without a code, finds no text and is thrown on
        // unchanged.
        const text = moveRefusals[refusalCode(cause) ?? '']
        throw text ? new Error(text, { cause }) : cause
      })
      page.showDialog(undefined)
      // A refused move never gets here, so the ticks are still there for another try.
      page.listing.untickAll()
      page.followRemoval(nodeIds)
    }, 'move')
  }

  async applyBinAction(node: DriveNode, action: BinAction): Promise<void> {
    const { api, page } = this.dependencies
    // Only deletion for ever asks first, and it does so before the operation starts. Answering no
    // leaves the page's state and its last error untouched.
    if (action === 'delete' && !window.confirm(`永久删除「${node.name}」？此操作无法撤销。`)) return
    await page.operations.runDriveOperation(async () => {
      await api.applyBinAction(node.id, action)
      // Only this node loses its tick; a selection of other nodes survives.
      page.listing.tick(node.id, false)
      page.followRemoval([node.id])
    })
  }

  /**
   * The default applies to `undefined` alone. The context menu may pass null, which is sent as it
   * is and doesn't turn into the folder shown.
   */
  upload(kind: 'upload' | 'upload-folder', parentId = this.currentFolderId): Promise<void> {
    const { desktop, page } = this.dependencies
    return page.operations.runDriveOperation(async () => {
      const answer = valueOrThrow(await askDesktop(() => desktop.cloudTransfer({ kind, parentId })))
      // An answer without a task opens no transfers and isn't an error.
      if ('taskId' in answer) page.showTransfers({ taskId: answer.taskId })
    }, 'upload')
  }

  uploadDropped(files: File[]): Promise<void> {
    const { desktop, page } = this.dependencies
    return page.operations.runDriveOperation(async () => {
      const { taskId } = valueOrThrow(await askDesktop(() => desktop.cloudUploadDrop(files, this.currentFolderId)))
      page.showTransfers({ taskId })
    }, 'upload')
  }

  download({ id }: DriveNode): Promise<void> {
    const { desktop, page } = this.dependencies
    return page.operations.runDriveOperation(async () => {
      // The desktop reports failure in its result, which must be unwrapped even though the value
      // isn't used; otherwise the runner would see a success.
      valueOrThrow(await askDesktop(() => desktop.cloudTransfer({ kind: 'download', nodeId: id })))
    }, 'download')
  }

  /** Puts the node's path into the open session's draft, or else into the home page's, and goes there. */
  referToAgent(node: DriveNode, path: DrivePath): Promise<void> {
    const { accountRevision: revision, desktop, navigate, page } = this.dependencies
    // Built before the request, so the path matches the scope in which the user chose the entry.
    const reference = { nodeId: node.id, kind: node.kind, path: referencePath(page.listing.state.scope, path, node) }
    return page.operations.runDriveOperation(async () => {
      const result = await askDesktop(() => desktop.workbench({ kind: 'cloudFileDraft', revision, reference }))
      // The page may have ended during the request. Checking before the result is unwrapped drops
      // a late failure as well as a late navigation.
      if (page.ended) return
      const { fileDraft } = valueOrThrow(result)
      if (!fileDraft) throw new Error('文件引用未写入草稿，请重试。')
      // The menu entry is marked `keepsMenu`, so the menu is closed here and stays open after a
      // failure.
      page.showMenu(undefined)
      await navigate(fileDraft.sessionId ? '/workspace' : '/home', {}, () => announceFileDraftNavigation(fileDraft))
    }, 'reference')
  }

  private get currentFolderId(): string | null {
    return folderIdOf(selectPath(this.dependencies.page.listing.state))
  }
}

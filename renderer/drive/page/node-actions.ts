/*
 * Turns a node, its rights and the state of the listing into plain lists of actions that a row or
 * a context menu can draw. Both lists take their commands from one place, so an action does the
 * same from either. The commands open a dialog of the page or go to `page.commands`, which talks
 * to the drive. Row buttons are also disabled while the page is busy or loading, whereas menu
 * entries rely on the operation runner to ignore a second operation.
 */
import type { DriveNode } from '../../../common/drive/index.ts'
import type { IconName } from '../../ui/index.ts'
import { selectTickedNodes } from '../listing/listing-store.ts'
import { type DrivePath, folderIdOf } from '../nodes/drive-path.ts'
import { mayAddTo, mayEdit, mayGrant, mayManage } from '../nodes/rights.ts'
import type { DriveContextMenu, DrivePageStore } from './drive-page-store.ts'
import type { PageStatus } from './use-page-status.ts'

export interface RowAction {
  id: 'restore' | 'delete' | 'rename' | 'share' | 'recycle' | 'acl' | 'download'
  label: string
  icon: IconName
  danger?: boolean
  disabled: boolean
  run: () => unknown
}

export interface MenuEntry {
  label: string
  disabled?: boolean
  /** The entry closes the menu itself, once it has succeeded. */
  keepsMenu?: boolean
  /**
   * The result is `unknown` because some entries return a promise and others return nothing.
   */
  run: () => unknown
}

/** The buttons at the end of a row. */
export function rowActions(page: DrivePageStore, node: DriveNode, status: PageStatus): RowAction[] {
  const { scope, recycled, blocked, writeBlocked: disabled } = status
  const { restore, deleteForEver, rename, share, recycle, editPermissions, download } = commandsOn(page, node)
  if (recycled) {
    return [
      { id: 'restore', label: '恢复', icon: 'RotateCcw', disabled, run: restore },
      { id: 'delete', label: '永久删除', icon: 'Trash2', danger: true, disabled, run: deleteForEver },
    ]
  }
  // The first three change the node and need `writeBlocked`. Permissions and download need only
  // `blocked`, so a file in a folder that the user can't write in can still be downloaded.
  return offered<RowAction>([
    scope === 'owned' && { id: 'rename', label: '重命名', icon: 'Pencil', disabled, run: rename },
    scope === 'owned' && { id: 'share', label: '分享', icon: 'Share2', disabled, run: share },
    scope === 'owned' && { id: 'recycle', label: '移入回收站', icon: 'Trash2', disabled, run: recycle },
    mayGrant(node) && { id: 'acl', label: '权限管理', icon: 'Users', disabled: blocked, run: editPermissions },
    node.kind === 'file' && { id: 'download', label: '下载', icon: 'Download', disabled: blocked, run: download },
  ])
}

export function menuEntries(page: DrivePageStore, { node, path }: DriveContextMenu): MenuEntry[] {
  // Without a node the menu belongs to the folder itself, and `path` is that folder's path.
  if (!node) return [...additions(page, path), { label: '刷新目录', run: () => page.refresh() }]
  const { scope, recycled, items } = page.listing.state
  const { restore, deleteForEver, rename, share, recycle, editPermissions, download } = commandsOn(page, node)
  // Nothing else works on what lies in the bin. The tree beside it has folders that don't.
  if (recycled && items.some(({ id }) => id === node.id)) {
    return [
      { label: '恢复', run: restore },
      { label: '永久删除', run: deleteForEver },
    ]
  }
  const isFile = node.kind === 'file'
  const ticked = selectTickedNodes(page.listing.state)
  // The ticks count only when the clicked node is among them. With a and b ticked, the menu on a
  // moves both, while the menu on c moves c alone.
  const nodes = ticked.some(({ id }) => id === node.id) ? ticked : [node]
  const move = () => page.showDialog({ kind: 'move', nodes })
  return offered<MenuEntry>([
    isFile
      ? { label: '打开预览', run: () => page.preview(node) }
      : { label: '进入文件夹', run: () => page.navigate(path) },
    isFile && { label: '下载', run: download },
    { label: '引用到智能体', disabled: recycled, keepsMenu: true, run: () => page.commands.referToAgent(node, path) },
    ...(isFile ? [] : additions(page, path, { entersFolder: true })),
    mayEdit(scope, node) && { label: '重命名', run: rename },
    mayEdit(scope, node) && { label: nodes.length > 1 ? '移动所选项目到…' : '移动到…', run: move },
    mayManage(scope, node) && { label: '分享', run: share },
    mayManage(scope, node) && { label: '移入回收站', run: recycle },
    mayManage(scope, node) && { label: '权限管理', run: editPermissions },
  ])
}

/** A new folder is always made in the folder that is shown, while an upload goes to `path`. */
function additions(page: DrivePageStore, path: DrivePath, { entersFolder = false } = {}): MenuEntry[] {
  const { scope, recycled } = page.listing.state
  // These entries are greyed out where adding isn't allowed, unlike those that `offered` leaves
  // out.
  const disabled = recycled || !mayAddTo(scope, path)
  function newFolder() {
    // Saving the name creates the folder in whichever folder is shown at that moment, so a menu
    // opened on another folder must go there before the dialog opens.
    if (entersFolder) page.navigate(path)
    page.showDialog({ kind: 'name' })
  }
  return [
    { label: '新建文件夹', disabled, run: newFolder },
    { label: '上传到此处', disabled, run: () => page.commands.upload('upload', folderIdOf(path)) },
  ]
}

/**
 * Nothing runs here. Each entry is a closure over this node, to be called when its button or menu
 * entry is chosen.
 */
function commandsOn(page: DrivePageStore, node: DriveNode) {
  return {
    rename: () => page.showDialog({ kind: 'name', node }),
    share: () => page.showDialog({ kind: 'share', node }),
    editPermissions: () => page.showDialog({ kind: 'permissions', node }),
    download: () => page.commands.download(node),
    recycle: () => page.commands.applyBinAction(node, 'recycle'),
    restore: () => page.commands.applyBinAction(node, 'restore'),
    deleteForEver: () => page.commands.applyBinAction(node, 'delete'),
  }
}

/**
 * Lets a list be written with `condition && action`. The type guard takes `false` out of the
 * element type as well as out of the array.
 */
function offered<Action>(actions: (Action | false)[]): Action[] {
  return actions.filter((action): action is Action => action !== false)
}

/*
 * Lets the user browse to a folder and move the given nodes there. A folder store belonging to the
 * dialog holds the scope, path and loaded folders; the switch of scope, the breadcrumb and the
 * folder rows all navigate through its `goTo`, and the dialog renders from what it then holds. The
 * move itself is left to the caller, which gets the id of the folder reached and reports back
 * through `busy` and `error`.
 */
import { allowsWriting, type DriveNode, type DriveScope } from '../../../common/drive/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  InlineError,
  RetryNotice,
  RowButton,
  Segmented,
} from '../../ui/index.ts'
import { Breadcrumb } from '../nodes/breadcrumb.tsx'
import type { DriveApi } from '../nodes/drive-api.ts'
import { folderIdOf, pathInto, scopes } from '../nodes/drive-path.ts'
import { FolderBrowserStore } from '../nodes/folder-browser-store.ts'
import { NodeIcon } from '../nodes/node-icon.tsx'
import { isMovePossible, mayMoveTo } from '../nodes/rights.ts'

interface DriveMoveDialogProps {
  api: DriveApi
  /**
   * The title names a single node and gives the count for several.
   */
  nodes: readonly DriveNode[]
  /** Where the choice starts. */
  scope: DriveScope
  busy: boolean
  /**
   * The failure of the move itself. A folder that couldn't be loaded is reported apart from it, in
   * the store's `loadError`, with a button to retry.
   */
  error: string
  onClose: () => void
  onMove: (parentId: string | null) => void
}

/**
 * The `scope` prop stays inside `start`, because the plain name is needed below for the scope
 * being browsed.
 */
export function DriveMoveDialog({ api, nodes, busy, error, onClose, onMove, ...start }: DriveMoveDialogProps) {
  // The prop serves as a starting point only. From then on the scope is read from the store, which
  // the user can switch.
  const store = useOwnedStore(
    () => new FolderBrowserStore({ api, scope: start.scope, failedText: '目标目录加载失败。' }),
  )
  const { scope, path, loading, loadError } = useStore(store)
  // Browsing and moving wait for both a load and a running move. Cancel waits only for the move,
  // so a slow folder can still be left.
  const disabled = busy || loading
  // Covers ways of closing such as Escape, which don't pass through the Cancel button and would
  // otherwise dismiss the dialog in mid-move.
  return (
    <Dialog open onOpenChange={() => !busy && onClose()}>
      <DialogContent className="vrd-drive-dialog" showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>{nodes.length === 1 ? `移动「${nodes[0]?.name}」` : `移动 ${nodes.length} 个项目`}</DialogTitle>
        </DialogHeader>
        <Segmented
          aria-label="移动目标范围"
          options={scopes}
          value={scope}
          disabled={disabled}
          onChange={chosen => store.goTo([], chosen)}
        />
        <div className="vrd-drive-targets">
          <Breadcrumb
            label="移动目标路径"
            rootName={scope === 'owned' ? '我的文件' : '共享根目录'}
            path={path}
            separator="›"
            disabled={disabled}
            onChoose={chosen => store.goTo(chosen)}
          />
          <TargetFolders store={store} moved={nodes} disabled={disabled} />
        </div>
        {loadError && (
          <RetryNotice retryLabel="重新加载目录" disabled={disabled} onRetry={() => store.goTo(path)}>
            {loadError}
          </RetryNotice>
        )}
        {error && <InlineError>{error}</InlineError>}
        <DialogDescription>
          {mayMoveTo(scope, path, nodes)
            ? '文件夹及其子内容一起移动，权限会按目标位置重新计算。'
            : '请选择可编辑的文件夹。共享文件不能移动到你的私人根目录。'}
        </DialogDescription>
        <DialogFooter>
          <Button variant="secondary" disabled={busy} onClick={onClose}>
            取消
          </Button>
          <Button
            variant="primary"
            disabled={disabled || loadError !== '' || !isMovePossible(scope, path, nodes)}
            onClick={() => onMove(folderIdOf(path))}
          >
            {busy ? '正在移动…' : '移动到此处'}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

interface TargetFoldersProps {
  store: FolderBrowserStore
  /**
   * Compared by id, since the folders in the store are loaded separately and needn't be the same
   * objects.
   */
  moved: readonly DriveNode[]
  disabled: boolean
}

function TargetFolders({ store, moved, disabled }: TargetFoldersProps) {
  // The same store as the dialog's, so opening a folder here also updates the breadcrumb, the hint
  // and the move button.
  const { path, folders, cursor, loading, loadError } = useStore(store)
  // A folder can't go into itself or its own contents. With the moved folders left out, the rows
  // offer no way into them. Moving folders A and B out of A, B and C leaves only C to choose.
  const choices = folders.filter(folder => !moved.some(({ id }) => id === folder.id))
  return (
    <div className="vrd-drive-choices" aria-busy={loading}>
      {choices.map(folder => (
        <RowButton
          key={folder.id}
          mark={<NodeIcon node={folder} />}
          value={!allowsWriting(folder.effective_permission) && '只读'}
          disabled={disabled}
          onClick={() => store.goTo(pathInto(path, folder))}
        >
          {folder.name}
        </RowButton>
      ))}
      {loading && <p role="status">加载中…</p>}
      {!loading && !loadError && choices.length === 0 && <p>当前目录没有子文件夹。</p>}
      {cursor && (
        <Button variant="ghost" size="sm" disabled={disabled} onClick={() => store.load()}>
          加载更多目录
        </Button>
      )}
    </div>
  )
}

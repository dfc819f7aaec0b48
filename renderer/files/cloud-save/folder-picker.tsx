/*
 * Renders the dialog that asks where in the drive a copy goes and what it is called. FolderPicker
 * owns one store and passes it to the path bar, the row for a new folder and the folder list,
 * which read the same state and move it on through goTo, createFolder and load. Nothing is saved
 * here: the confirm button hands the open folder and the name to onSave.
 */
import { Fragment, useState } from 'react'
import { allowsWriting } from '../../../common/drive/index.ts'
import { nameOf } from '../../../lib/pure/text/project-paths.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { DriveApi, folderIdOf, mayAddTo, pathInto, scopes } from '../../drive/index.ts'
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  Icon,
  Input,
  isEnter,
  RowButton,
  Segmented,
} from '../../ui/index.ts'
import { FolderPickerStore } from './folder-picker-store.ts'

interface FolderPickerProps {
  sourcePath: string
  onSave: (place: { parentId: string | null; destinationName?: string }) => void
  onClose: () => void
}

export function FolderPicker({ sourcePath, onSave, onClose }: FolderPickerProps) {
  const store = useOwnedStore(() => new FolderPickerStore(new DriveApi()))
  const { scope, path, loading, loadError } = useStore(store.browser)
  const { creating, createError } = useStore(store)
  // The source's name is only the first proposal. useState ignores it on later renders, so what
  // the user types isn't overwritten.
  const [typedName, setTypedName] = useState(nameOf(sourcePath))
  // A name of blanks turns into undefined, the same as no name.
  const destinationName = typedName.trim() || undefined
  const busy = loading || creating
  // The whole project, with its empty path, shows no name field and may go without a name. A file
  // or folder needs one before it can be saved.
  const lacksName = sourcePath !== '' && !destinationName
  // The save button takes the folder from the path at the moment of the click, so it waits for
  // loading and creating to end. A creation error blocks it as well, until goTo or typing in the
  // new folder's field clears that error.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="vrd-cloud-save" aria-label="选择云盘保存位置" showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>保存到云盘</DialogTitle>
          <DialogDescription>选择“{sourcePath || '项目根目录'}”要保存到的云盘文件夹。</DialogDescription>
        </DialogHeader>
        {sourcePath && (
          <Field label="云盘名称" className="vrd-cloud-save-name">
            {control => (
              <Input
                {...control}
                value={typedName}
                maxLength={255}
                disabled={busy}
                onChange={event => setTypedName(event.target.value)}
              />
            )}
          </Field>
        )}
        <Segmented aria-label="云盘范围" value={scope} options={scopes} onChange={chosen => store.goTo([], chosen)} />
        <div className="vrd-cloud-save-browser">
          <PathBar store={store} />
          <strong>{path.at(-1)?.name ?? '云盘根目录'}</strong>
          {!mayAddTo(scope, path) && <small>当前目录只有阅读权限，不能保存到这里。</small>}
          <NewFolder store={store} />
          <Folders store={store} />
        </div>
        <DialogFooter>
          <Button variant="secondary" onClick={onClose}>
            取消
          </Button>
          <Button
            variant="primary"
            disabled={busy || loadError !== '' || createError !== '' || !mayAddTo(scope, path) || lacksName}
            onClick={() => onSave({ parentId: folderIdOf(path), destinationName })}
          >
            保存到此文件夹
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/**
 * A crumb opens the path cut off behind it: in a, b, c a click on b has index 1 and passes
 * slice(0, 2), which is a, b. No scope is given, so goTo stays in the current one.
 */
function PathBar({ store }: { store: FolderPickerStore }) {
  const { path, loading } = useStore(store.browser)
  // The hook comes first in this expression on purpose. With loading in front, "||" would skip
  // useStore in some renders and break React's fixed order of hooks.
  const busy = useStore(store).creating || loading
  return (
    <nav aria-label="云盘路径">
      <Button variant="ghost" size="sm" disabled={busy || path.length === 0} onClick={() => store.goTo([])}>
        云盘根目录
      </Button>
      {path.map(({ id, name }, index) => (
        <Fragment key={id}>
          <Icon name="ChevronRight" size={14} tone="muted" />
          <Button variant="ghost" size="sm" disabled={busy} onClick={() => store.goTo(path.slice(0, index + 1))}>
            {name}
          </Button>
        </Fragment>
      ))}
    </nav>
  )
}

/**
 * Enter and the button both call createFolder. The button is disabled for a blank name, but Enter
 * still gets through and the store answers it with an error text.
 */
function NewFolder({ store }: { store: FolderPickerStore }) {
  const { scope, path, loading } = useStore(store.browser)
  const { newFolderName, creating } = useStore(store)
  // The field is also closed where the user may not add to the open folder, so no request is made
  // there.
  const disabled = loading || creating || !mayAddTo(scope, path)
  return (
    <div className="vrd-cloud-save-create">
      <Input
        aria-label="新建云盘文件夹名称"
        placeholder="新建文件夹名称"
        value={newFolderName}
        maxLength={255}
        disabled={disabled}
        onChange={event => store.typeFolderName(event.target.value)}
        onKeyDown={event => isEnter(event) && store.createFolder()}
      />
      <Button variant="secondary" disabled={disabled || !newFolderName.trim()} onClick={() => store.createFolder()}>
        新建文件夹
      </Button>
    </div>
  )
}

/**
 * An error takes the place of the whole list. Its button opens the same path again, which clears a
 * creation error and reloads the folders but doesn't repeat the creation.
 */
function Folders({ store }: { store: FolderPickerStore }) {
  const { scope, path, folders, cursor, loading, loadError } = useStore(store.browser)
  const { creating, createError } = useStore(store)
  // Both texts are empty when nothing is wrong, and the creation error wins if both are set.
  const error = createError || loadError
  if (error) {
    return (
      <div className="vrd-cloud-save-folders" role="alert">
        <Button variant="ghost" onClick={() => store.goTo(path)}>
          {error}，重试
        </Button>
      </div>
    )
  }
  // Rows stay clickable during a load, since a listing that a later one has overtaken is dropped.
  // While a further page loads the earlier folders remain, and only the status line below them
  // changes.
  return (
    <div className="vrd-cloud-save-folders">
      {folders.map(folder => (
        <RowButton key={folder.id} mark={<Icon name="Folder" />} onClick={() => store.goTo(pathInto(path, folder))}>
          {folder.name}
          {scope === 'shared' && !allowsWriting(folder.effective_permission) && '（只读）'}
        </RowButton>
      ))}
      {loading && <p role="status">{folders.length > 0 ? '正在加载更多…' : '加载中…'}</p>}
      {!loading && folders.length === 0 && <p>当前文件夹没有子文件夹。</p>}
      {cursor && (
        <Button variant="ghost" disabled={loading || creating} onClick={() => store.browser.load()}>
          加载更多文件夹
        </Button>
      )}
    </div>
  )
}

/*
 * Renders the fields for a project in a local folder. The draft belongs to the parent: an edit
 * goes up as a partial change and comes back through the props. Only the picker's progress and
 * error are read here, from the folder store.
 */
import { lastSegment } from '../../../lib/pure/text/last-segment.ts'
import { useStore } from '../../base/index.ts'
import { Button, DialogFooter, Field, Icon, InlineError, Input } from '../../ui/index.ts'
import type { FolderChoice } from './folder-choice.ts'

interface LocalProjectDraft {
  name: string
  path: string
}

export interface LocalProjectProps {
  local: LocalProjectDraft
  /** Of the page, which creates the project. */
  busy: boolean
  /**
   * Shown only while the folder store has no error of its own.
   */
  error: string
  /**
   * Gets just the changed field. The parent has to merge it, or a chosen path would wipe the typed
   * name.
   */
  onLocalChange: (change: Partial<LocalProjectDraft>) => void
  onCreateLocal: () => void
  onCancel: () => void
}

export function LocalProjectForm(props: LocalProjectProps & { folder: FolderChoice }) {
  const { folder, local, busy, error, onLocalChange, onCreateLocal, onCancel } = props
  const { choosing, error: folderError } = useStore(folder)
  // An open picker blocks both footer buttons, since the path may still change.
  const isWaiting = busy || choosing
  // Serves only as the placeholder and is never written to the draft, so an untouched name stays
  // empty.
  const folderName = lastSegment(local.path)
  return (
    <>
      <Field label="本地目录（必选）">
        {({ id }) => (
          <Button
            id={id}
            variant="secondary"
            className="vrd-new-project-folder"
            aria-labelledby={`${id}-text`}
            title={local.path}
            disabled={busy}
            onClick={() => folder.choose(path => onLocalChange({ path }))}
          >
            <Icon name="FolderOpen" />
            <span id={`${id}-text`}>{choosing ? '正在选择文件夹…' : local.path || '选择本地文件夹…'}</span>
          </Button>
        )}
      </Field>
      <Field label="项目名称（可选）">
        {control => (
          <Input
            {...control}
            autoFocus
            data-project-name
            aria-label="名称"
            placeholder={folderName || '留空使用文件夹名'}
            disabled={busy}
            value={local.name}
            onChange={event => onLocalChange({ name: event.target.value })}
          />
        )}
      </Field>
      {(folderError || error) && <InlineError>{folderError || error}</InlineError>}
      <DialogFooter>
        <Button variant="secondary" disabled={isWaiting} onClick={onCancel}>
          取消
        </Button>
        <Button variant="primary" disabled={isWaiting || !local.path} onClick={onCreateLocal}>
          {busy ? '正在创建…' : '创建项目'}
        </Button>
      </DialogFooter>
    </>
  )
}

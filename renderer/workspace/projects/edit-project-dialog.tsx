/*
 * Edits a project's name and description in a dialog that holds its own draft. Typing goes through
 * `ProjectFieldInputs` into `fields`, and `save` hands the draft with a trimmed name to `onSave`.
 * A save closes the dialog only once that returns true; otherwise the draft stays, with the error
 * under it.
 */
import { useState } from 'react'
import { useAttempt } from '../../base/index.ts'
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  InlineError,
} from '../../ui/index.ts'
import { isManageable } from './cloud-projects.ts'
import { fieldsOfProject, isWorthSaving, type ProjectFields, type SidebarProjectEntry } from './project-entries.ts'
import { ProjectFieldInputs } from './project-field-inputs.tsx'
import './projects.css'

interface EditProjectDialogProps {
  project: SidebarProjectEntry
  /** Returns whether it was carried out, or rejects with the words to show. */
  onSave: (project: SidebarProjectEntry, fields: ProjectFields) => Promise<boolean>
  onClose: () => void
}

export function EditProjectDialog({ project, onSave, onClose }: EditProjectDialogProps) {
  // Taken once per mount. A project that is refreshed behind the dialog changes neither what the
  // draft is compared with nor its `expectedRevision`.
  const [atOpening] = useState(() => fieldsOfProject(project))
  const [fields, setFields] = useState(atOpening)
  const { pending: saving, error, attempt } = useAttempt('保存失败，请重试。')
  const isReadOnly = project.archived || !isManageable(project)
  const maySave = !isReadOnly && !saving && isWorthSaving(fields, atOpening)

  async function save() {
    // Enter in the name field comes here without the button, whose disabled state alone wouldn't
    // hold back an empty or a second save.
    if (!maySave) return
    await attempt(async () => {
      const isSaved = await onSave(project, { ...fields, name: fields.name.trim() })
      // False brings no words of its own, so it is made to fail like a rejection, and `onClose` is
      // skipped.
      if (!isSaved) throw new Error('保存未完成，请刷新项目列表后重试。')
      onClose()
    })
  }

  // A request to close is ignored during a save, so that a failure still has a place to show.
  return (
    <Dialog open onOpenChange={() => !saving && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>编辑项目信息</DialogTitle>
          <DialogDescription className="vrd-project-paths">{project.subtitle}</DialogDescription>
        </DialogHeader>
        <ProjectFieldInputs fields={fields} disabled={saving || isReadOnly} onChange={setFields} onEnter={save} />
        {isReadOnly && <small>当前项目只读，云端项目需等待电脑就绪并支持项目编辑。</small>}
        {error && <InlineError>{error}</InlineError>}
        <DialogFooter>
          <Button variant="secondary" disabled={saving} onClick={onClose}>
            取消
          </Button>
          <Button variant="primary" loading={saving} disabled={!maySave} onClick={save}>
            保存
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/*
 * Lets the user edit a project's name and description. What is typed is kept only while it differs
 * from the project; otherwise the form shows the project's own fields. Saving hands the fields to
 * onSave and drops the draft only if that succeeds, so a failure loses no typing.
 */
import { useState } from 'react'
import { Button } from '../../ui/index.ts'
import { isManageable } from '../projects/cloud-projects.ts'
import {
  fieldsOfProject,
  isWorthSaving,
  type ProjectFields,
  type SidebarProjectEntry,
} from '../projects/project-entries.ts'
import { ProjectFieldInputs } from '../projects/project-field-inputs.tsx'

interface ProjectSettingsProps {
  project: SidebarProjectEntry
  busy: boolean
  onSave: (fields: ProjectFields) => Promise<boolean>
  onMessage: (message: string) => void
}

export function ProjectSettings({ project, busy, onSave, onMessage }: ProjectSettingsProps) {
  // While nothing is changed, the form follows the project and its revision.
  const [typed, setTyped] = useState<ProjectFields>()
  const current = fieldsOfProject(project)
  const fields = typed ?? current
  // Resetting looks at busy alone, so a draft can still be dropped when the project may no longer
  // be edited.
  const disabled = project.archived || !isManageable(project) || busy
  const maySave = !disabled && isWorthSaving(fields, current)

  function type(next: ProjectFields) {
    const isChanged = next.name !== current.name || next.description !== current.description
    // Typing the old value back ends the draft: 'Demo' to 'Demo2' and back to 'Demo' leaves typed
    // undefined.
    setTyped(isChanged ? next : undefined)
  }

  function finish(message: string) {
    setTyped(undefined)
    onMessage(message)
  }

  async function save() {
    // The inputs call this through onEnter too, where the disabled state of the button does not
    // apply.
    if (!maySave) return
    // What the last save said must not show through while this one runs or after it fails.
    onMessage('')
    if (await onSave(fields)) finish('项目信息已保存。')
  }

  return (
    <details className="vrd-project-settings">
      <summary>项目信息与设置</summary>
      <div>
        <ProjectFieldInputs fields={fields} disabled={disabled} onChange={type} onEnter={save} />
        <div className="vrd-project-row-actions">
          <Button disabled={!maySave} onClick={save}>
            保存项目信息
          </Button>
          <Button variant="ghost" disabled={busy} onClick={() => finish('已重置为当前同步的信息。')}>
            重置修改
          </Button>
        </div>
      </div>
    </details>
  )
}

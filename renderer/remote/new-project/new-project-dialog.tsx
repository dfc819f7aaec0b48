/*
 * Shows the dialog for a new project and switches it between a local and a cloud form. The dialog
 * owns a store for the folder picker and one for the cloud form, so both outlive a change of view.
 * The local draft stays with the caller and passes through the props.
 */
import { useRef } from 'react'
import { useOwnedStore, useStableCallback, useStore } from '../../base/index.ts'
import { Button, Dialog, DialogContent, DialogHeader, DialogTitle, Icon } from '../../ui/index.ts'
import type { CloudSessionTarget } from '../client/index.ts'
import { CloudProjectForm } from './cloud-project-form.tsx'
import { mayGoLocal } from './cloud-project-rules.ts'
import { CloudProjectStore } from './cloud-project-store.ts'
import { FolderChoice } from './folder-choice.ts'
import { LocalProjectForm, type LocalProjectProps } from './local-project-form.tsx'
import './new-project.css'

interface NewProjectDialogProps extends LocalProjectProps {
  accountRevision: number
  /**
   * Handed to the cloud store, whose state then decides which form is shown.
   */
  initialView: 'local' | 'cloud'
  initialComputerId?: string
  /** Gets the new project's first session. */
  onCloudCreated: (target: CloudSessionTarget) => void
}

export function NewProjectDialog(props: NewProjectDialogProps) {
  const { accountRevision: revision, initialView, initialComputerId, busy, onCancel } = props
  const onCreated = useStableCallback(props.onCloudCreated)
  const folder = useOwnedStore(() => new FolderChoice(window.desktop))
  const project = useOwnedStore(() => new CloudProjectStore({ revision, initialView, initialComputerId, onCreated }))
  const choosing = useStore(folder, state => state.choosing)
  const { view, maySwitch } = useStore(project, state => ({ view: state.view, maySwitch: mayGoLocal(state) }))
  const content = useRef<HTMLDivElement>(null)
  // A child form renders the field, so it is looked up by its data attribute. Where none is found,
  // this does nothing.
  const focusName = () => content.current?.querySelector<HTMLElement>('[data-project-name]')?.focus()

  // A request to close is ignored while the project is being created or the picker is open.
  // Otherwise the caller is told, and has to unmount the dialog, as `open` is fixed.
  return (
    <Dialog open onOpenChange={() => !busy && !choosing && onCancel()}>
      <DialogContent ref={content} onOpenAutoFocus={focusName}>
        <DialogHeader className="vrd-new-project-header">
          <DialogTitle>新建项目</DialogTitle>
          {view === 'cloud' && (
            <Button size="sm" variant="ghost" disabled={!maySwitch} onClick={() => project.goLocal()}>
              <Icon name="ArrowLeft" size={14} />
              返回本地项目
            </Button>
          )}
        </DialogHeader>
        {view === 'cloud' ? (
          <CloudProjectForm project={project} onCancel={onCancel} />
        ) : (
          <LocalProjectForm {...props} folder={folder} />
        )}
      </DialogContent>
    </Dialog>
  )
}

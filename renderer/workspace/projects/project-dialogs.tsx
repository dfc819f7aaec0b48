/*
 * Draws whichever dialog the page's `ProjectDialogsStore` holds, either for a new project or for a
 * rename. What is typed goes back to that store through `edit`, and `confirm` sends it to the
 * workbench, whose `busy` and `error` are shown here. The dialog goes away when the store sets
 * `dialog` to null, which a failed confirm doesn't do.
 */
import { useStore } from '../../base/index.ts'
import { NewProjectDialog } from '../../remote/index.ts'
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  Input,
  isEnter,
} from '../../ui/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import './projects.css'

export function ProjectDialogs({ page }: { page: WorkspaceStore }) {
  const { projectDialogs: dialogs, workbench } = page
  const { dialog } = useStore(dialogs)
  const { busy, error } = useStore(workbench, ({ busy, error }) => ({ busy, error }))
  // This return has to follow the hooks, as React needs the same ones to run on every render.
  if (!dialog) return null

  // Each opening has a new `key`, so React mounts a fresh dialog with none of the last one's inner
  // state.
  if (dialog.kind === 'project') {
    return (
      <NewProjectDialog
        key={dialog.key}
        accountRevision={page.accountRevision}
        initialView={dialog.cloud ? 'cloud' : 'local'}
        initialComputerId={dialog.cloud?.computerId ?? page.state.cloudTarget?.computerId}
        local={dialog}
        busy={busy}
        error={error}
        onLocalChange={fields => dialogs.edit(fields)}
        onCreateLocal={() => dialogs.confirm()}
        onCloudCreated={target => {
          // The cloud project exists by now. Here `cancel` just closes the dialog and clears the
          // workbench's error, without the `onCreated` that follows a local creation.
          dialogs.cancel()
          page.projects.computers.refresh()
          void page.moves.openCloudTarget(target)
        }}
        onCancel={() => dialogs.cancel()}
      />
    )
  }
  // Just the rename is left. Enter counts neither while its key is held down nor while the
  // workbench is busy, so one long press sends one update.
  return (
    <Dialog open onOpenChange={() => dialogs.cancel()}>
      <DialogContent className="vrd-modal">
        <DialogHeader>
          <DialogTitle>编辑项目</DialogTitle>
          <DialogDescription className="vrd-project-paths">{dialog.path}</DialogDescription>
        </DialogHeader>
        <Field label="项目 / 会话名称" error={error}>
          {control => (
            <Input
              {...control}
              aria-label="名称"
              value={dialog.name}
              onChange={event => dialogs.edit({ name: event.target.value })}
              onKeyDown={event => isEnter(event) && !event.repeat && !busy && dialogs.confirm()}
            />
          )}
        </Field>
        <DialogFooter>
          <Button variant="secondary" onClick={() => dialogs.cancel()}>
            取消
          </Button>
          <Button variant="primary" disabled={busy} onClick={() => dialogs.confirm()}>
            确定
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/*
 * Picks the one dialog that fits the state of the save: the folder picker first, then the progress
 * or outcome, or the transfer task once there is one.
 */
import { useStore } from '../../base/index.ts'
import { CloudTransferTasksDialog } from '../../drive/index.ts'
import type { CloudSaveStore } from './cloud-save-store.ts'
import { FolderPicker } from './folder-picker.tsx'
import { SaveToCloudDriveDialog } from './save-to-cloud-drive-dialog.tsx'
import './cloud-save.css'

export function CloudSaveDialogs({ store }: { store: CloudSaveStore }) {
  const { pickingFor: sourcePath, save } = useStore(store)
  const close = () => store.close()
  // The test is against null because the empty path is a real choice, the whole project, and is
  // falsy.
  if (sourcePath !== null) {
    return (
      <FolderPicker
        sourcePath={sourcePath}
        onSave={place => store.runCloudSave({ sourcePath, ...place })}
        onClose={close}
      />
    )
  }
  if (save?.taskId) return <CloudTransferTasksDialog initialTaskId={save.taskId} onClose={close} />
  return (
    save && <SaveToCloudDriveDialog state={save} onRetry={option => store.retryCloudSave(option)} onClose={close} />
  )
}

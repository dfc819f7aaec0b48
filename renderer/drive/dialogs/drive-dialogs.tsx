/*
 * Shows the dialog that the drive page has open, chosen by its `kind`, and beside it the list of
 * transfers, which has a state of its own and may be open at the same time. The name and move
 * dialogs hand their result to the page's commands and show the busy state and error of its
 * operations store. A saved change of permissions refreshes the page.
 */
import { useShareViews, useStore } from '../../base/index.ts'
import { selectPath } from '../listing/listing-store.ts'
import { mayShareNewFolderIn } from '../nodes/rights.ts'
import type { DrivePageStore } from '../page/drive-page-store.ts'
import { CloudTransferTasksDialog } from '../transfers/cloud-transfer-tasks-dialog.tsx'
import { DriveMoveDialog } from './drive-move-dialog.tsx'
import { DrivePermissionsDialog } from './drive-permissions-dialog.tsx'
import { NodeNameDialog } from './node-name-dialog.tsx'
import './dialogs.css'

export function DriveDialogs({ page }: { page: DrivePageStore }) {
  const { api, commands, listing } = page
  const { ShareDialog } = useShareViews()
  const { dialog, transfers } = useStore(page)
  const { busyKind, error } = useStore(page.operations)
  const scope = useStore(listing, state => state.scope)
  // The answer depends on scope and path together, so both are taken from the same state of the
  // listing.
  const allowSharing = useStore(listing, state => mayShareNewFolderIn(state.scope, selectPath(state)))
  // Clears the one slot that the four kinds share. The transfers close through their own call.
  const onClose = () => page.showDialog(undefined)
  // Goes to the name and move dialogs alone. Any running operation makes them busy, whatever its
  // kind.
  const shared = { api, busy: busyKind !== undefined, error, onClose }
  return (
    <>
      {transfers && (
        <CloudTransferTasksDialog initialTaskId={transfers.taskId} onClose={() => page.showTransfers(undefined)} />
      )}
      {dialog?.kind === 'name' && (
        <NodeNameDialog
          {...shared}
          node={dialog.node}
          allowSharing={allowSharing}
          onSave={(name, sharing) => commands.saveName(dialog.node, name, sharing)}
        />
      )}
      {dialog?.kind === 'move' && (
        <DriveMoveDialog
          {...shared}
          nodes={dialog.nodes}
          scope={scope}
          onMove={parentId => commands.move(dialog.nodes, parentId)}
        />
      )}
      {dialog?.kind === 'share' && (
        <ShareDialog
          library={[{ kind: dialog.node.kind === 'file' ? 'cloud_file' : 'cloud_folder', id: dialog.node.id }]}
          onClose={onClose}
        />
      )}
      {dialog?.kind === 'permissions' && (
        <DrivePermissionsDialog api={api} node={dialog.node} onClose={onClose} onSaved={() => page.refresh()} />
      )}
    </>
  )
}

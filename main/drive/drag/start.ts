/*
 * Connects dragging files out with the rest of the program: closing at shutdown, a reset when the
 * account is switched, and the end of tickets for recalled messages. The hooks are in place before
 * the first cleanup and before any window can ask for a drag.
 */
import { join } from 'node:path'
import type { AccountServices, AccountSwitch, WindowRequests } from '../../account/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import type { ProjectFiles } from '../../files/index.ts'
import { type DragChannelDependencies, registerDragChannels } from './channels.ts'
import { FileDragOut } from './file-drag-out.ts'

interface StartDependencies
  extends DragChannelDependencies,
    Pick<DesktopCore, 'paths' | 'clock' | 'shutdown'>,
    Pick<AccountServices, 'account' | 'businessRequests' | 'collaborationRequests'> {
  projectFiles: ProjectFiles
  accountSwitch: AccountSwitch
  windowRequests: WindowRequests
}

export async function startFileDragOut(dependencies: StartDependencies): Promise<void> {
  const { paths, shutdown, accountSwitch, windowRequests } = dependencies
  const drags = new FileDragOut({ ...dependencies, root: join(paths.userData, 'external-file-drag') })
  shutdown.add('file-drag-out', () => drags.close())
  accountSwitch.steps.enrol('reset-file-drag', () => drags.reset())
  windowRequests.events.on('message-recalled', messageId => drags.invalidateMessage(messageId))
  // Idle times are read from the disk, so this also clears folders that an earlier run left more
  // than ten minutes ago.
  await drags.cleanup()
  registerDragChannels(dependencies, drags)
}

/*
 * Routes the window's cloud transfer requests: direct downloads go to the drive service, uploads
 * and project saves become tasks of the runner, and dropped files go to a drop session. Where a
 * path has to be chosen or looked up first, an account fence surrounds that wait, and the task is
 * created only after it. Kinds that no table lists are answered with an invalid-input error.
 */
import type { CloudDriveAnswers, CloudTransferAnswers } from '../../../common/drive/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { OpenDialogOptions } from '../../../shell/index.ts'
import type { AccountClient } from '../../account/index.ts'
import { answerByKind, type DesktopCore } from '../../core/index.ts'
import type { CloudDriveService } from './direct/cloud-drive-service.ts'
import { DropSession } from './drop-session.ts'
import type { CloudTransferRunner } from './runner/cloud-transfer-runner.ts'

export interface TransferChannelDependencies extends Pick<DesktopCore, 'shell' | 'clock' | 'registerHandler'> {
  account: AccountClient
  projectFiles: { localPath(projectId: string, relativePath: string): Promise<string> }
  cloudDrive: CloudDriveService
  cloudTransfers: CloudTransferRunner
}

export function registerTransferChannels(dependencies: TransferChannelDependencies): void {
  const { shell, clock, registerHandler, account, projectFiles, cloudDrive, cloudTransfers } = dependencies
  // `showHidden` comes last in the spread, so no caller's options can override it.
  const choose = (options: OpenDialogOptions) => shell.dialogs.showOpenDialog({ ...options, showHidden: true })

  // `accountKey()` is called only because it throws when nobody is signed in; its result is
  // dropped. The fence watches the key and the revision together, so a change in either counts.
  function accountFence(): Fence {
    account.accountKey()
    return new Fence(() => [account.findAccountKey(), account.state().revision])
  }

  /** What the user chose under one account never goes into the drive of another. */
  async function underOneAccount<Chosen>(choice: () => Promise<Chosen>): Promise<Chosen> {
    // The session is awaited before the fence is made, and the fence is made before `choice()`
    // runs, because the callee is evaluated before its argument. The fence thus stands before the
    // dialog opens or the path lookup begins.
    await account.requireSession({ allowCached: true })
    return accountFence().after(choice())
  }

  async function upload(parentId: unknown, dialog: OpenDialogOptions): Promise<CloudDriveAnswers['upload']> {
    const paths = await underOneAccount(() => choose({ ...dialog, multiple: true }))
    // A dismissed dialog gives no paths, and then no task is created.
    return paths.length > 0 ? cloudTransfers.create(paths, parentId) : { cancelled: true }
  }

  async function saveLocal(request: Record<string, unknown>) {
    const { projectId, sourcePath, parentId, destinationName: name, versionNodeId, expectedVersionId } = request
    // Only the two strings that the path lookup needs are checked here. The other fields stay
    // `unknown` and go on to the runner.
    if (typeof projectId !== 'string' || typeof sourcePath !== 'string') throw unknownAction()
    const path = await underOneAccount(() => projectFiles.localPath(projectId, sourcePath))
    return cloudTransfers.create([path], parentId, { name, versionNodeId, expectedVersionId })
  }

  async function reselect({ taskId, seq }: Record<string, unknown>) {
    // With nobody signed in, making the fence throws before the dialog opens. If nothing is
    // chosen, `path` is undefined, the task stays as it is, and the answer is the same empty
    // object.
    const [path] = await accountFence().after(choose({ title: '重新选择源文件', kind: 'file' }))
    if (path) await cloudTransfers.reselect(taskId, seq, path)
    return {}
  }

  registerHandler('vrd:cloud-transfer', payload =>
    answerByKind<CloudDriveAnswers>(
      payload,
      {
        download: ({ nodeId }) => cloudDrive.download(nodeId),
        upload: ({ parentId }) => upload(parentId, { title: '上传文件', kind: 'file' }),
        'upload-folder': ({ parentId }) => upload(parentId, { title: '上传文件夹', kind: 'folder' }),
        'save-local': saveLocal,
      },
      unknownAction,
    ),
  )
  registerHandler('vrd:cloud-transfer-tasks', payload =>
    answerByKind<CloudTransferAnswers>(
      payload,
      {
        list: request => cloudTransfers.list(request),
        items: request => cloudTransfers.items(request),
        // `reselect` needs a file dialog before the runner can act, so it is taken out here; other
        // actions go straight through.
        control: request => (request.action === 'reselect' ? reselect(request) : cloudTransfers.control(request)),
      },
      () => invalidInput('无效传输操作。'),
    ),
  )
  // Drops get the same fence maker as the dialogs, so both follow one rule about account changes.
  const drops = new DropSession({ clock, accountFence, createTask: (...given) => cloudTransfers.create(...given) })
  registerHandler('vrd:cloud-drop', payload => drops.request(payload))
}

const unknownAction = () => invalidInput('无效云盘操作。')

/*
 * Builds the two halves of the cloud drive from the app's services and ties the uploads to the
 * app's life. `startCloudDrive` has to run first, since `startCloudTransfers` takes the service it
 * returns and passes it on to the channels. Both get their common dependencies from `groundOf`.
 */
import { join } from 'node:path'
import type { AccountServices, AccountSwitch } from '../../account/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import type { CloudFileCache } from '../cache/cloud-file-cache.ts'
import type { ObjectStorage } from '../storage/object-storage.ts'
import { registerTransferChannels, type TransferChannelDependencies } from './channels.ts'
import { CloudDriveService } from './direct/cloud-drive-service.ts'
import { type Drafts, olderJournalsIn } from './older-journals.ts'
import { CloudTransferRunner } from './runner/cloud-transfer-runner.ts'

interface DriveDependencies
  extends Pick<AccountServices, 'account' | 'businessRequests'>,
    Pick<TransferChannelDependencies, 'shell' | 'clock' | 'projectFiles'> {
  objectStorage: ObjectStorage
  cloudFileCache: CloudFileCache
  drafts: Drafts
}

interface TransfersDependencies extends DriveDependencies, Pick<DesktopCore, 'paths' | 'shutdown' | 'registerHandler'> {
  accountSwitch: AccountSwitch
  cloudDrive: CloudDriveService
}

export function startCloudDrive(dependencies: DriveDependencies) {
  const { shell, projectFiles } = dependencies
  const cloudDrive = new CloudDriveService({
    ...groundOf(dependencies),
    chooseUpload: async () => (await shell.dialogs.showOpenDialog({ title: '上传到云盘', kind: 'file' }))[0],
    chooseDownload: name => shell.dialogs.showSaveDialog({ title: '保存云盘文件', defaultPath: name }),
    resolveLocal: (projectId, path) => projectFiles.localPath(projectId, path),
  })
  return { cloudDrive }
}

export function startCloudTransfers(dependencies: TransfersDependencies) {
  const { paths, accountSwitch, shutdown } = dependencies
  const root = join(paths.userData, 'cloud-transfers')
  const cloudTransfers = new CloudTransferRunner({ ...groundOf(dependencies), root })
  // One line of JSON for each batch, and only while its account is still signed in.
  cloudTransfers.events.on('metric', metric =>
    console.info(JSON.stringify({ event: 'cloud-transfer-batch', ...metric })),
  )
  registerTransferChannels({ ...dependencies, cloudTransfers })
  // The switch gets a promise that settles when nothing runs, and the runner stays usable for the
  // next account. The `close` at shutdown is final.
  accountSwitch.steps.enrol('pause-cloud-transfers', () => cloudTransfers.pauseAll())
  shutdown.add('cloud-transfers', () => cloudTransfers.close())
  return { cloudTransfers }
}

function groundOf({ account, businessRequests, objectStorage, cloudFileCache, drafts, clock }: DriveDependencies) {
  // Called once for the service and once for the runner, both over the `drafts` they are given.
  const journals = olderJournalsIn(drafts)
  return { account, requests: businessRequests, storage: objectStorage, cache: cloudFileCache, journals, clock }
}

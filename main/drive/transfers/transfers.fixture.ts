/*
 * Sets up everything a transfer test needs: a drive account, a folder of local files, and the
 * runner and direct service that work on them. Both share one account, storage, cache and clock,
 * so what one does is visible to the other. A test usually writes files, starts or uploads them by
 * relative path, and then asks the returned task for its phases or presses its buttons. Nothing
 * here waits for transfers except `upload` and `press`, which return once the runner is idle.
 */
import { createHash } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { CloudTransferControl, CloudTransferSummary } from '../../../common/drive/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { driveContents } from '../../../tests/support/services/drive-contents.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { MemoryDrafts } from '../../account/account.fixture.ts'
import { aDriveAccount } from '../drive.fixture.ts'
import { CloudDriveService } from './direct/cloud-drive-service.ts'
import { olderJournalsIn } from './older-journals.ts'
import { CloudTransferRunner } from './runner/cloud-transfer-runner.ts'

/**
 * In base64, the form in which an entry's `digest` is kept.
 */
export const md5 = (content: string | Uint8Array) => createHash('md5').update(content).digest('base64')

/** The runner and the direct service of a signed-in account, beside a local folder with the given files. */
export async function someTransfers(files: Record<string, string | Uint8Array> = {}) {
  const drive = await aDriveAccount()
  const { services, account, businessRequests: requests, storage, cache, clock } = drive
  const folder = await temporaryFolder()
  // Apart from `folder`, so the runner's own files never lie among those being uploaded.
  const root = await temporaryFolder()
  const local = (path: string) => join(folder, path)
  async function write(path: string, content: string | Uint8Array): Promise<void> {
    // A nested path such as `a/b.txt` needs its folders first.
    await mkdir(dirname(local(path)), { recursive: true })
    await writeFile(local(path), content)
  }
  for (const [path, content] of Object.entries(files)) await write(path, content)

  const journals = olderJournalsIn(new MemoryDrafts())
  const ground = { account, requests, storage, cache, clock, journals }
  const runner = new CloudTransferRunner({ ...ground, root })
  onTestFinished(() => runner.close())
  // Read at the moment of choosing, so a test can set `path` after the setup. Until then the
  // choice yields undefined, and upload and download share it.
  const dialog: { path?: string } = {}
  const choose = async () => dialog.path
  const resolveLocal = async (_: string, path: string) => local(path)
  const service = new CloudDriveService({ ...ground, chooseUpload: choose, chooseDownload: choose, resolveLocal })

  // Resolves as soon as the task is created, while its transfers may still be running: for tests
  // that step in midway.
  async function start(paths: string[], parentId: string | null = null, options = {}) {
    return taskOf(runner, (await runner.create(paths.map(local), parentId, options)).taskId)
  }
  return {
    ...drive,
    runner,
    service,
    journals,
    dialog,
    folder,
    local,
    write,
    start,
    async upload(...given: Parameters<typeof start>) {
      const task = await start(...given)
      await runner.idle()
      return task
    },
    inDrive: () => driveContents(services.office, services.trial.id),
    reservedBytes: () => services.office.drive.quota.usage(services.trial.id).reserved_bytes,
    // Adds up what the service has recorded as received, which shows whether a resumed upload sent
    // only the rest.
    bytesReceived: () =>
      services
        .effects('object-part.received')
        .reduce((sum, { detail }) => sum + Number(fieldsOf(detail).receivedBytes), 0),
  }
}

function taskOf(runner: CloudTransferRunner, taskId: string) {
  const items = async () => (await runner.items({ taskId })).items
  // Looked up anew each time. Without a path it finds nothing, and the undefined seq makes `press`
  // address the task as a whole.
  const seqOf = async (path?: string) => (await items()).find(item => item.path === path)?.seq
  return {
    taskId,
    items,
    seqOf,
    summary: async () => (await runner.list()).tasks.find(({ id }) => id === taskId) as CloudTransferSummary,
    /** Each entry's phase, by its path. */
    phases: async () => Object.fromEntries((await items()).map(({ path, phase }) => [path, phase])),
    /** Presses the task's button, or that of an entry, and waits until nothing runs any more. */
    async press(action: CloudTransferControl, target?: string | { all: true }) {
      const aim = typeof target === 'object' ? target : { seq: await seqOf(target) }
      await runner.control({ taskId, action, ...aim })
      await runner.idle()
    },
  }
}

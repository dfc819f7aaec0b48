import { join } from 'node:path'
import { systemClock as clock } from '../../lib/pure/clock.ts'
import type { AccountServices } from '../../main/account/index.ts'
import { CloudFileCache } from '../../main/drive/cache/cloud-file-cache.ts'
import { ObjectStorage } from '../../main/drive/storage/object-storage.ts'
import { olderJournalsIn } from '../../main/drive/transfers/older-journals.ts'
import { CloudTransferRunner } from '../../main/drive/transfers/runner/cloud-transfer-runner.ts'

interface Place {
  origin: string
  userData: string
}

/** The transfer runner without the rest of the application, for processes that are started to be killed. */
export function openRunner({ account, businessRequests: requests }: AccountServices, { origin, userData }: Place) {
  const storage = new ObjectStorage(origin)
  const accountKey = () => account.accountKey()
  const cache = new CloudFileCache({ root: join(userData, 'cloud-drive-cache'), accountKey, storage, clock })
  const journals = olderJournalsIn({ action: async () => null })
  const root = join(userData, 'cloud-transfers')
  const runner = new CloudTransferRunner({ account, requests, storage, cache, journals, clock, root })

  /** Starts the task, or presses "重试失败项" or "继续" on the one that is there. Returns it when it stands still. */
  async function advance(path: string) {
    const [task] = (await runner.list()).tasks
    if (!task) await runner.create([path], null)
    else if (task.phase !== 'completed')
      await runner.control({ taskId: task.id, action: task.failed ? 'retry' : 'resume' })
    await runner.idle()
    return (await runner.list()).tasks[0]
  }
  return { advance, close: () => runner.close().finally(() => storage.close()) }
}

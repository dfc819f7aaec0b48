import { rename } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { hasErrorCode } from '../system-error.ts'

const windowsRetryDelaysMs = [10, 20, 40, 80, 160, 250, 400]

/** Windows refuses to replace a file while a virus scanner or an indexer has it open, which they do briefly. */
export async function renamePatiently(from: string, to: string): Promise<void> {
  for (const delayMs of process.platform === 'win32' ? windowsRetryDelaysMs : []) {
    try {
      return await rename(from, to)
    } catch (error) {
      if (!hasErrorCode(error, 'EPERM', 'EACCES', 'EBUSY')) throw error
      await sleep(delayMs)
    }
  }
  await rename(from, to)
}

import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { initialStorageProgress, type LocalStorageProgress } from '../../../../common/local-storage-progress.ts'
import { writeAtomic } from '../../../../lib/files/write-atomic.ts'
import type { Clock } from '../../../../lib/pure/clock.ts'
import type { Shell } from '../../../../shell/index.ts'
import { logEvent } from '../../log.ts'
import type { LocalStorage } from '../local-storage.ts'
import type { ReportProgress } from '../local-storage-vault.ts'
import { type RecoveryChoice, showStorageRecoveryDialog } from './recovery-dialog.ts'
import { describeStorageFailure } from './storage-failure.ts'

interface RecoveryDependencies {
  storage: LocalStorage
  shell: Pick<Shell, 'app' | 'dialogs' | 'clipboard'>
  clock: Clock
  version: string
  isQuitting(): boolean
  reportProgress: ReportProgress
}

const statusFile = (storage: LocalStorage) => join(storage.root, 'local-storage-migration-status.json')

/** Opens the storage, asking the user after each failure, until it is open or the user leaves. */
export async function runStorageRecovery(dependencies: RecoveryDependencies): Promise<'open' | 'restart' | 'exit'> {
  const { storage, reportProgress } = dependencies
  let last = initialStorageProgress
  const report = (progress: LocalStorageProgress) => {
    last = progress
    reportProgress(progress)
  }
  for (;;) {
    try {
      await storage.open(report)
      // Only support reads the file, and its time tells them that it is stale. So the start doesn't wait until it is gone.
      rm(statusFile(storage), { force: true }).catch(() => {})
      return 'open'
    } catch (thrown) {
      const choice = await retryStorageRecovery(dependencies, thrown, last)
      if (choice !== 'retry') return choice
    }
  }
}

async function retryStorageRecovery(
  { storage, shell, clock, version, isQuitting, reportProgress }: RecoveryDependencies,
  thrown: unknown,
  { group, completed, total }: LocalStorageProgress,
): Promise<RecoveryChoice> {
  if (isQuitting()) return 'exit'
  const failure = describeStorageFailure(thrown)
  const { code } = failure
  reportProgress({ phase: 'failed', group, completed, total, failure: failure.failure })

  const time = new Date(clock.now()).toISOString()
  const { platform } = shell.app
  const diagnosticText = JSON.stringify({ phase: 'blocked', code, time, version, platform, group, completed, total })
  // The disk may be the very trouble, and the dialog offers the same text.
  await writeAtomic(statusFile(storage), diagnosticText).catch(() => {})
  logEvent('local-storage-migration-blocked', { code })

  const completion = storage.legacyReadCompletion()
  const choice = await showStorageRecoveryDialog(shell, { failure, diagnosticText, completion })
  return isQuitting() ? 'exit' : choice
}

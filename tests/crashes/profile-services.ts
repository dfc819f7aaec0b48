import { join } from 'node:path'
import type { LocalStorageProgress } from '../../common/local-storage-progress.ts'
import { AppSettings } from '../../main/core/settings/app-settings.ts'
import { legacySecrets } from '../../main/core/storage/legacy/legacy-secrets.fixture.ts'
import { LocalStorage } from '../../main/core/storage/local-storage.ts'
import { DraftStore } from '../../main/sessions/drafts/draft-store.ts'

export const draftKey = 'direct-1'

/** Large enough to take several writes, so that a kill can fall between them. */
export const padded = (text: string) => text.padEnd(600_000, '.')

export const draftNumber = (count: number) => ({ count, text: padded(String(count)) })

/** Opens a user-data folder as a start does, with the stores that write into it. */
export async function openProfile(root: string, onProgress: (progress: LocalStorageProgress) => void = () => {}) {
  const storage = new LocalStorage(root, legacySecrets)
  await storage.open(onProgress)
  const { sealer } = storage
  const settings = new AppSettings({
    root: join(root, 'app-settings'),
    sealer,
    identity: () => ({ owner: 'ada', revision: 0 }),
    confirmPermission: async () => false,
  })
  const drafts = new DraftStore({ root: join(root, 'business-drafts'), sealer, accountKey: () => 'ada' })
  return { sealer, settings, drafts }
}

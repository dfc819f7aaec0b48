/*
 * Gives tests a signed-in account on freshly started local services, together with storage, a
 * cache in a temporary folder and a clock they can move. The helpers for folders and files write
 * straight into the service's drive, without going through the client under test.
 */
import { onTestFinished } from 'vitest'
import { type ServiceOptions, startServices } from '../../tests/support/services.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { anAccount } from '../account/account.fixture.ts'
import { CloudFileCache } from './cache/cloud-file-cache.ts'
import { ObjectStorage } from './storage/object-storage.ts'

interface CacheOptions extends ServiceOptions {
  maxBytes?: number
}

/** The trial account, signed in to the local services, with the HTTP client and an empty cache. */
export async function aDriveAccount(options: CacheOptions = {}) {
  const services = await startServices(options)
  const made = anAccount({ service: { environment: 'develop', origin: services.origin }, network: undefined })
  await made.signInDesk.login({ phone: services.trial.phone, password: services.trial.password })
  const storage = new ObjectStorage(services.origin)
  onTestFinished(() => storage.close())

  const root = await temporaryFolder()
  // `now` reads `aheadMs` at each call: setting it to 13_000 makes the code thirteen seconds older
  // at once, while real time runs on.
  const clock = { aheadMs: 0, now: () => Date.now() + clock.aheadMs }
  const accountKey = () => made.account.accountKey()
  // Each call opens another cache on the same folder, as after a restart.
  const openCache = () => new CloudFileCache({ root, accountKey, storage, clock, maxBytes: options.maxBytes })
  const { id } = services.trial
  const addFolder = (name: string, parentId?: string) => services.office.drive.folders.create(id, { name, parentId }).id
  const addFile = (name: string, content: string | Uint8Array, parentId?: string) =>
    services.office.drive.uploads.saveFile(id, { name, bytes: Buffer.from(content), parentId }).id
  return { ...made, services, storage, root, clock, cache: openCache(), openCache, addFolder, addFile }
}

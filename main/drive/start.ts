/*
 * Builds the cloud drive's storage client, file cache and preview client, and ties them to account
 * switches and shutdown. The cache fetches through the storage client, and previews go through the
 * cache. The caller gets the same storage client and cache, so closing the storage client at
 * shutdown ends it for both.
 */
import { join } from 'node:path'
import { isEnterpriseEdition, type ServiceEnvironment } from '../../common/build.ts'
import { fieldsOf } from '../../lib/pure/records.ts'
import type { AccountServices, AccountSwitch } from '../account/index.ts'
import type { DesktopCore } from '../core/index.ts'
import { CloudFileCache } from './cache/cloud-file-cache.ts'
import { DriveClient } from './client/drive-client.ts'
import { ObjectStorage } from './storage/object-storage.ts'

interface CacheDependencies
  extends Pick<DesktopCore, 'paths' | 'clock' | 'registerHandler' | 'shutdown'>,
    Pick<AccountServices, 'account' | 'businessRequests'> {
  service: ServiceEnvironment
  accountSwitch: AccountSwitch
}

export function startCloudFileCache(dependencies: CacheDependencies) {
  const { paths, clock, registerHandler, shutdown, account, businessRequests, service, accountSwitch } = dependencies
  const objectStorage = new ObjectStorage(service.origin)
  const cloudFileCache = new CloudFileCache({
    root: join(paths.userData, 'cloud-drive-cache'),
    // Passed as a function, so that the cache can ask for the current account at each use and
    // isn't bound to the one at start.
    accountKey: () => account.accountKey(),
    storage: objectStorage,
    clock,
  })
  const client = new DriveClient({ account, requests: businessRequests, cache: cloudFileCache })

  registerHandler('vrd:cloud-preview', request => client.preview(fieldsOf(request).nodeId))
  // Without a previous key there is nothing to clear, and the step does nothing.
  accountSwitch.steps.enrol(
    'clear-cloud-cache',
    ({ previousKey }) => previousKey && cloudFileCache.clearAccount(previousKey),
  )
  shutdown.add('object-storage', () => objectStorage.close())
  return { objectStorage, cloudFileCache, cloudDriveAdapter: isEnterpriseEdition ? undefined : client }
}

import { storageDomain } from '../../../common/build.ts'
import { DesktopError } from '../../../common/errors/index.ts'

/** An address that has passed the rule. The HTTP client takes no other. */
export type StorageUrl = URL & { readonly isStorageUrl: true }

const bucketHost = /^[a-z0-9-]+\.cos\.[a-z0-9-]+\.(.+)$/

/** The services name where bytes go and come from. Only a bucket of the object storage, over TLS, is believed. */
export function storageUrl(address: unknown, refusal: string): StorageUrl {
  const url = typeof address === 'string' && URL.canParse(address) ? new URL(address) : undefined
  const isBucket = url?.protocol === 'https:' && bucketHost.exec(url.hostname)?.[1] === storageDomain
  if (!isBucket || url.username || url.password) throw new DesktopError('CLOUD_STORAGE_INVALID', refusal)
  return url as StorageUrl
}

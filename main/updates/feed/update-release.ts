import { createHash } from 'node:crypto'
import type { TrustedKeys } from '../../../common/build.ts'
import type { UpdateChannel } from '../../../common/updates/index.ts'
import { hashFile } from '../../../lib/files/digest-file.ts'
import type { FeedAddress } from './feed-address.ts'

export interface FeedReader extends FeedAddress {
  runningVersion: string
  keys: TrustedKeys
  /** The user has chosen this channel while this version ran. */
  switching: boolean
}

export interface InstallerFacts {
  /** In base64. */
  sha512: string
  size: number
}

export interface UpdateRelease extends InstallerFacts {
  channel: UpdateChannel
  version: string
  url: string
  notes: string
  /** As it came, so that the helper can check it again. */
  envelope: unknown
}

/** False also for a file that can't be read. */
export async function isInstallerIntact(path: string, { size, sha512 }: InstallerFacts): Promise<boolean> {
  const hash = createHash('sha512')
  return (await hashFile(path, hash).catch(() => undefined)) === size && hash.digest('base64') === sha512
}

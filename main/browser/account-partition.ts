import { sha256Hex } from '../../lib/sha256.ts'
import type { Guests, Partition, PartitionOptions } from '../../shell/index.ts'

/** The account's cookies and site storage, which last on the disk. */
export function openAccountPartition(
  guests: Guests,
  accountKey: string,
  rules: Omit<PartitionOptions, 'name' | 'lasting'> = {},
): Promise<Partition> {
  return guests.openPartition({ ...rules, name: `vrd-research-${sha256Hex(accountKey)}`, lasting: true })
}

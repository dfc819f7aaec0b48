import { networkInterfaces } from 'node:os'
import { sha256Hex } from '../../../lib/sha256.ts'

/** Changes when the computer joins another network, or a VPN comes up. */
export function networkFingerprint(interfaces = networkInterfaces()): string {
  const addresses = Object.entries(interfaces).flatMap(([name, entries = []]) =>
    entries
      .filter(entry => !entry.internal)
      .map(({ family, address, scopeid }) => [name, family, address, scopeid ?? ''].join(':')),
  )
  return sha256Hex(addresses.sort().join('|'))
}

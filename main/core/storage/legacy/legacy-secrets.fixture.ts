/*
 * Plays the system's secret store for tests: 'token' is sealed as 'legacy:token', and bytes
 * without that prefix fail to decrypt.
 */
import type { LegacySecrets } from '../../../../shell/index.ts'

const prefix = 'legacy:'

export const legacyBytes = (text: string) => Buffer.from(prefix + text)

/** A secret store that answers at once. */
export const legacySecrets: LegacySecrets = {
  async decrypt(sealed) {
    const content = Buffer.from(sealed).toString()
    return content.startsWith(prefix) ? { text: content.slice(prefix.length) } : { failure: 'decrypt-failed' }
  },
}

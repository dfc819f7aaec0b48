import type { Sealer } from '../../lib/files/sealed-store.ts'

/** Hides a text from a search for it, and no more. */
export const base64Sealer: Sealer = {
  encrypt: async text => Buffer.from(Buffer.from(text).toString('base64')),
  decrypt: async bytes => Buffer.from(Buffer.from(bytes).toString(), 'base64').toString(),
}

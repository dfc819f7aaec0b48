import { join } from 'node:path'
import { SealedStore, type Sealer } from '../../../lib/files/sealed-store.ts'
import { findAccountDirectory, type LocalAccountIdentity } from './account-identity.ts'

interface StoredAccountCredential {
  /** The origin that issued the token, and the only one that it may be sent to. */
  origin: string
  token: string
}

export interface AccountCredentialStore {
  /** Whatever the file holds, or nothing when there is none. It fails for a file that can't be unsealed. */
  read(): Promise<unknown>
  write(credential: StoredAccountCredential): Promise<void>
  clear(): Promise<void>
  accountNamespace(identity: LocalAccountIdentity): Promise<string>
}

export function createCredentialStore(userData: string, sealer: Sealer): AccountCredentialStore {
  const file = new SealedStore(join(userData, 'account.encrypted'), sealer, stored => stored)
  return {
    read: () => file.read(),
    write: credential => file.write(credential),
    clear: () => file.clear(),
    accountNamespace: identity =>
      findAccountDirectory(join(userData, 'divur-accounts'), identity, join(userData, 'app-settings')),
  }
}

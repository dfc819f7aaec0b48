import { DesktopError } from '../../../common/errors/index.ts'
import { deriveAccountIdentity, isKnownAccountIdentity } from './account-identity.ts'
import type { AuthTransport } from './auth-transport.ts'
import type { AccountCredentialStore } from './credential-store.ts'

export interface AccountProfile {
  nickname: string
  /** Names the account's folders. It is derived here and never taken from the service. */
  key: string
}

interface ProfileDependencies {
  transport: AuthTransport
  store: AccountCredentialStore
  service: { origin: string }
}

/** Asks the service whose token this is. */
export async function readProfile(
  { transport, store, service }: ProfileDependencies,
  token: string,
  signal: AbortSignal,
): Promise<AccountProfile> {
  const { phone, nickname } = await transport.json('/auth/me', { token, signal })
  const identity = deriveAccountIdentity(String(phone), service.origin)
  const key = await store.accountNamespace(identity)
  if (!isKnownAccountIdentity(identity, key)) throw new DesktopError('INVALID_SERVICE', '本地账号目录不符合约定。')
  return { nickname: String(nickname) || 'Virelo 用户', key }
}

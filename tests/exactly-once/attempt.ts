import { systemClock } from '../../lib/pure/clock.ts'
import { createAccountServices } from '../../main/account/account-services.ts'
import { createCredentialStore } from '../../main/account/session/credential-store.ts'
import { createDevelopmentSealer } from '../../main/core/storage/development-sealer.ts'
import { type Desktop, operations } from './operations.ts'

export interface Attempt extends Pick<Desktop, 'id' | 'prepared'> {
  operation: string
  origin: string
  userData: string
  user: { phone: string; password: string }
}

/**
 * One life of the process: it restores the session or signs in, and performs the operation.
 * `step` is called wherever something is about to leave the process, or has just come in.
 */
export async function attempt(
  { operation, id, prepared, origin, userData, user }: Attempt,
  step = () => {},
): Promise<void> {
  const stepAfter = <T>(work: Promise<T>) => work.finally(step)
  const { encrypt, decrypt } = createDevelopmentSealer(userData)
  const services = createAccountServices({
    store: createCredentialStore(userData, { encrypt: text => stepAfter(encrypt(text)), decrypt }),
    service: { environment: 'develop', origin },
    version: '0.1.0',
    clock: systemClock,
    network: { fetch: (url, init) => stepAfter(fetch(url, init)) },
  })
  await services.account.restore()
  if (services.account.state().status === 'signed-out') await services.signInDesk.login(user)
  step()
  await operations[operation]?.perform({ ...services, id, prepared, origin, userData })
}

/*
 * Signs an account in to services started for the test and builds a cloud plan service on it. A
 * played host takes the part of this computer, and its id and token form the plan identity.
 * `signIn` is returned as well, so that a test can sign in again.
 */
import { systemClock } from '../../lib/pure/clock.ts'
import { PlayedHost } from '../../services/plans/hosts/played-host.fixture.ts'
import { startServices } from '../../tests/support/services.ts'
import { anAccount } from '../account/account.fixture.ts'
import { CloudPlansService } from './cloud/cloud-plans-service.ts'

/** The trial account signed in to the local services, which know this computer. `afterAnswer` may throw. */
export async function aCloudAccount(afterAnswer = () => {}) {
  const services = await startServices()
  // `finally` runs the hook once a plan request has settled, and a throw there replaces the
  // response. That plays an answer lost after the service has acted.
  const client = anAccount({
    service: { environment: 'develop', origin: services.origin },
    clock: systemClock,
    network: { fetch: (url, init) => fetch(url, init).finally(() => String(url).includes('/plans/') && afterAnswer()) },
  })
  const signIn = ({ phone, password } = services.trial) => client.signInDesk.login({ phone, password })
  await signIn()
  const host = new PlayedHost(() => services.office.relay, services.trial.id)
  const planIdentity = async () => ({ node_id: host.id, host_token: host.token, installation_id: 'installation' })
  return { services, account: client.account, host, signIn, planIdentity, service: new CloudPlansService(client) }
}

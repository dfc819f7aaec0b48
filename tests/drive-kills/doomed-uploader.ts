// node doomed-uploader.js <origin> <user data> <phone> <password>: advances the upload of the path that it is sent.

import { systemClock } from '../../lib/pure/clock.ts'
import { createAccountServices } from '../../main/account/account-services.ts'
import { createCredentialStore } from '../../main/account/session/credential-store.ts'
import { createDevelopmentSealer } from '../../main/core/storage/development-sealer.ts'
import { openRunner } from './bare-runner.ts'

const [origin = '', userData = '', phone, password] = process.argv.slice(2)
const services = createAccountServices({
  store: createCredentialStore(userData, createDevelopmentSealer(userData)),
  service: { environment: 'develop', origin },
  version: '0.1.0',
  clock: systemClock,
})
await services.account.restore()
if (services.account.state().status === 'signed-out') await services.signInDesk.login({ phone, password })
const { advance } = openRunner(services, { origin, userData })

process.on('message', async ({ path }: { path: string }) => {
  // The services may have been down when this process started. The window, too, would try again.
  if (services.account.state().connectionRetryable) await services.account.restore()
  process.send?.(services.account.findAccountKey() ? { task: await advance(path) } : {})
})
process.once('disconnect', () => process.exit())
process.send?.({})

import { developmentProfile, isEnterpriseEdition, qaBuildConfig } from '../../common/build.ts'
import { classifyErrorCode } from '../../common/errors/index.ts'
import type { Sealer } from '../../lib/sealed-store.ts'
import {
  AccountSwitch,
  createAccountServices,
  createCredentialStore,
  openFirstPartyTransport,
  registerAccountChannels,
  registerBusinessChannels,
  registerModelChannels,
  resolveServiceEnvironment,
  WindowRequests,
} from '../account/index.ts'
import { type BuildInfo, type DesktopCore, logEvent } from '../core/index.ts'

type Network = Awaited<ReturnType<typeof chooseNetwork>>

/** What the account's steps have made, for the steps after them. */
export type Account = DesktopCore & ReturnType<typeof makeAccountClient>

export async function chooseNetwork({ shell, clock, shutdown }: DesktopCore) {
  const service = resolveServiceEnvironment(process.env)
  const firstPartyTransport = isEnterpriseEdition
    ? undefined
    : await openFirstPartyTransport(shell.app.platform, service.origin, { clock })
  shutdown.add('first-party-transport', () => firstPartyTransport?.close())
  return { service, firstPartyTransport }
}

export function makeAccountClient(made: DesktopCore & Network & { sealer: Sealer; buildInfo: BuildInfo }) {
  const { paths, clock, state, push, service } = made
  const services = createAccountServices({
    store: createCredentialStore(paths.userData, made.sealer),
    service,
    version: made.buildInfo.version,
    clock,
    network: made.firstPartyTransport,
  })
  const { account, businessRequests } = services
  const accountSwitch = new AccountSwitch({ account, state, push, confirmStops: qaBuildConfig !== null })

  // It is mostly a long poll that finds out, and the window would go on showing an account that is gone.
  account.events.on('disowned', () => push('vrd:account-restored'))
  made.gate.events.on('session-lost', () => {
    accountSwitch.closeCaches().catch(error => logFailure('account-caches-close-failed', error))
  })
  made.mainWindow.events.on('page-destroyed', contentsId => businessRequests.manager.cancelOwner(contentsId))
  made.shutdown.add('business-requests', () => businessRequests.manager.cancelAll())
  return { ...services, accountSwitch }
}

/** Connections rarely outlive a sleep, and the computer may wake in another network. */
export function followResume({ shell, push, firstPartyTransport }: DesktopCore & Network): void {
  shell.power.on('resume', () => {
    firstPartyTransport?.reset()
    push('vrd:connection-resume')
  })
}

export function openAccountChannels(made: Account): void {
  const { registerHandler } = made
  registerAccountChannels(registerHandler, made)
  // The enterprise edition's models are the user's own endpoints, of which the account knows nothing.
  if (isEnterpriseEdition) return
  if (developmentProfile?.accountModel === false) {
    registerHandler('vrd:model-catalog', () => ({ models: [], defaultModel: null }))
  } else registerModelChannels(registerHandler, made)
}

export function openBusinessChannels(made: Account) {
  const windowRequests = new WindowRequests(made.account, made.businessRequests, () => made.presence.presence())
  registerBusinessChannels(made.registerHandler, { ...made, windowRequests })
  return { windowRequests }
}

/** The start doesn't wait for the services: the window shows that the session is being restored. */
export function beginAccountRestore({ accountSwitch }: Account): void {
  accountSwitch.restoreAccount().catch(error => logFailure('account-restore-failed', error))
}

function logFailure(event: string, error: unknown): void {
  logEvent(event, { code: classifyErrorCode(error) })
}

import { developmentProfile, isEnterpriseEdition, qaBuildConfig } from '../../common/build.ts'
import { classifyErrorCode } from '../../common/errors/index.ts'
import type { Sealer } from '../../lib/files/sealed-store.ts'
import { Emitter } from '../../lib/pure/emitter.ts'
import { type BuildInfo, type DesktopCore, logEvent } from '../core/index.ts'
import { type AccountServices, createAccountServices } from './account-services.ts'
import { WindowRequests } from './business/window-requests.ts'
import { registerBusinessChannels } from './channels.ts'
import { openFirstPartyTransport } from './http/open-first-party-transport.ts'
import { resolveServiceEnvironment } from './http/service-origin.ts'
import { createCredentialStore } from './session/credential-store.ts'
import { AccountSwitch } from './switching/account-switch.ts'

type Network = Awaited<ReturnType<typeof startNetwork>>

interface AccountClientDependencies
  extends Network,
    Pick<DesktopCore, 'paths' | 'clock' | 'state' | 'push' | 'gate' | 'mainWindow' | 'shutdown'> {
  sealer: Sealer
  buildInfo: BuildInfo
}

type BusinessDependencies = Pick<DesktopCore, 'registerHandler' | 'presence'> &
  Pick<AccountServices, 'account' | 'businessRequests'>

export async function startNetwork({ shell, clock, shutdown }: Pick<DesktopCore, 'shell' | 'clock' | 'shutdown'>) {
  // Node loads its network client at the first use, in some 40 ms. Now Chromium is starting; later, the user would wait.
  new Headers()
  const service = resolveServiceEnvironment(process.env)
  const networkEvents = new Emitter<{ available: [] }>()
  const onAvailable = () => networkEvents.emit('available')
  const firstPartyTransport = isEnterpriseEdition
    ? undefined
    : await openFirstPartyTransport(shell.app.platform, service.origin, { clock, onAvailable })
  shutdown.add('first-party-transport', () => firstPartyTransport?.close())
  return { service, firstPartyTransport, networkEvents }
}

export function startAccountClient(dependencies: AccountClientDependencies) {
  const { paths, clock, state, push, gate, mainWindow, shutdown, service, sealer, buildInfo } = dependencies
  const services = createAccountServices({
    store: createCredentialStore(paths.userData, sealer),
    service,
    version: buildInfo.version,
    clock,
    network: dependencies.firstPartyTransport,
  })
  const { account, businessRequests } = services
  const accountSwitch = new AccountSwitch({ account, state, push, confirmStops: qaBuildConfig !== null })

  // It is mostly a long poll that finds out, and the window would go on showing an account that is gone.
  account.events.on('disowned', () => push('vrd:account-restored'))
  gate.events.on('session-lost', () => {
    accountSwitch.closeCaches().catch(error => logFailure('account-caches-close-failed', error))
  })
  mainWindow.events.on('page-destroyed', pageId => businessRequests.manager.cancelOwner(pageId))
  shutdown.add('business-requests', () => businessRequests.manager.close())
  return { ...services, accountSwitch }
}

/** Connections rarely outlive a sleep, and the computer may wake in another network. */
export function followResume({ shell, push, firstPartyTransport }: Pick<DesktopCore, 'shell' | 'push'> & Network) {
  shell.power.on('resume', () => {
    firstPartyTransport?.reset()
    push('vrd:connection-resume')
  })
}

export function startModelCatalog({
  registerHandler,
  modelDirectory,
}: Pick<DesktopCore, 'registerHandler'> & Pick<AccountServices, 'modelDirectory'>): void {
  // The enterprise edition's models are the user's own endpoints, of which the account knows nothing.
  if (isEnterpriseEdition) return
  registerHandler('vrd:model-catalog', () =>
    developmentProfile?.accountModel === false ? { models: [], defaultModel: null } : modelDirectory.gatewayModels(),
  )
}

export function startBusinessChannels({ registerHandler, presence, account, businessRequests }: BusinessDependencies) {
  const windowRequests = new WindowRequests(account, businessRequests, () => presence.presence())
  registerBusinessChannels({ registerHandler, account, businessRequests, windowRequests })
  return { windowRequests }
}

/** The start doesn't wait for the services: the window shows that the session is being restored. */
export function beginAccountRestore({ accountSwitch }: { accountSwitch: AccountSwitch }): void {
  accountSwitch.restoreAccount().catch(error => logFailure('account-restore-failed', error))
}

function logFailure(event: string, error: unknown): void {
  logEvent(event, { code: classifyErrorCode(error) })
}

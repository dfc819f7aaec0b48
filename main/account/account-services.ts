/*
 * Wires the account client, the sign-in desk and the request classes together for one service
 * environment. The order follows the dependencies: the connection comes first, the transport uses
 * it, the account uses both, and whatever is built after that receives this one account and so
 * shares its session. The caller supplies the credential store and the clock, and may replace the
 * network.
 */
import type { TransportDiagnostics } from '../../common/account/index.ts'
import { isEnterpriseEdition, qaBuildConfig, type ServiceEnvironment } from '../../common/build.ts'
import { DesktopError } from '../../common/errors/index.ts'
import { fetchWithoutRedirects } from '../../lib/fetch-without-redirects.ts'
import type { Clock } from '../../lib/pure/clock.ts'
import { BusinessRequests } from './business/business-requests.ts'
import { frugalRequest } from './http/frugal-request.ts'
import { type RequestFunction, ServiceConnection } from './http/service-connection.ts'
import { CollaborationRequests } from './requests/collaboration-requests.ts'
import { LibraryRequests } from './requests/library-requests.ts'
import { ModelDirectory } from './requests/model-directory.ts'
import { NoticeRequests } from './requests/notice-requests.ts'
import { ReportRequests } from './requests/report-requests.ts'
import { SandboxRequests } from './requests/sandbox-requests.ts'
import { AccountClient } from './session/account-client.ts'
import { AuthTransport } from './session/auth-transport.ts'
import type { AccountCredentialStore } from './session/credential-store.ts'
import { sessionTexts } from './session/session-texts.ts'
import { RegistrationMaterials } from './sign-in/registration-materials.ts'
import { SignInDesk } from './sign-in/sign-in-desk.ts'

export interface AccountServicesDependencies {
  store: AccountCredentialStore
  service: ServiceEnvironment
  version: string
  clock: Clock
  /** Used in place of the platform's `fetch`. */
  network?: { fetch: RequestFunction; diagnostics?(): TransportDiagnostics }
  /**
   * The build decides when this is left out. If true, requests are refused even when a `network`
   * is given.
   */
  enterprise?: boolean
  /**
   * Left out, it takes the build's value; an explicit `null` stays, since a default replaces only
   * `undefined`.
   */
  qa?: ServiceEnvironment | null
}

/**
 * Derived from the function, so whatever is added to the returned object appears here by itself.
 */
export type AccountServices = ReturnType<typeof createAccountServices>

/** The account client and everything that speaks to the maker's services through it. Nothing is sent or read yet. */
export function createAccountServices(dependencies: AccountServicesDependencies) {
  const { store, service, version, clock, network, enterprise = isEnterpriseEdition, qa = qaBuildConfig } = dependencies
  // One given `fetch` takes the place of both request functions. It is handed over detached from
  // its object, so it must work without `this`.
  const connection = enterprise
    ? new ServiceConnection(service.origin, refuseRequest)
    : new ServiceConnection(service.origin, network?.fetch ?? fetchWithoutRedirects, network?.fetch ?? frugalRequest)
  // Asks anew at each call, and gives `undefined` when the network offers no diagnostics.
  const networkDiagnostics = () => network?.diagnostics?.()
  const transport = new AuthTransport({ connection, service, version, clock, networkDiagnostics })
  const account = new AccountClient({ store, connection, transport, service, clock, enterprise })
  const materials = new RegistrationMaterials(account, transport)
  return {
    account,
    authTransport: transport,
    registrationMaterials: materials,
    signInDesk: new SignInDesk({ account, transport, materials, service, qa, clock }),
    businessRequests: new BusinessRequests(account, clock),
    modelDirectory: new ModelDirectory(account, service.origin),
    noticeRequests: new NoticeRequests(account, connection),
    reportRequests: new ReportRequests({ account, connection, environment: service.environment, clock }),
    collaborationRequests: new CollaborationRequests(account),
    libraryRequests: new LibraryRequests(account),
    sandboxRequests: new SandboxRequests(account),
  }
}

/**
 * Ignores its arguments and sends nothing. Being async, it rejects instead of throwing at the
 * caller.
 */
async function refuseRequest(): Promise<never> {
  throw new DesktopError('FEATURE_UNAVAILABLE', sessionTexts.noServices)
}

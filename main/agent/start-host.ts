/*
 * Builds the parts that agent connections share. `startImageReferences` makes the cache for image
 * references, which `startAgentHost` then takes among its dependencies. The host combines paths,
 * the service origin, adapters and a client factory with `authorize`, which decides at the time of
 * each call whether work may begin. Nothing is started or connected here.
 */
import { join } from 'node:path'
import type { ServiceEnvironment } from '../../common/build.ts'
import { DesktopError } from '../../common/errors/index.ts'
import type { Sealer } from '../../lib/files/sealed-store.ts'
import type { AccountClient, QaWorkspaceGuard } from '../account/index.ts'
import type { BuildInfo, DesktopCore } from '../core/index.ts'
import type { SequencePreviewHost } from '../files/index.ts'
import type { AgentHost, ModelSettingsPort } from './connection/dependencies.ts'
import { ImageReferenceCache } from './images/image-reference-cache.ts'
import { patientRequest } from './model-proxy/patient-request.ts'
import { RuntimeClient } from './runtime-client.ts'

interface HostDependencies
  extends Pick<DesktopCore, 'paths' | 'state'>,
    Pick<AgentHost, 'webSearchAdapter' | 'cloudDriveAdapter' | 'browserAdapter' | 'imageReferences'> {
  account: AccountClient
  service: ServiceEnvironment
  buildInfo: BuildInfo
  runtimeBinary: string
  /**
   * Without a guard the host's `validateWorkspace` is undefined.
   */
  qaWorkspaceGuard?: QaWorkspaceGuard
  sequencePreviews: SequencePreviewHost
  modelSettingsAdapter: ModelSettingsPort
}

export function startImageReferences(dependencies: Pick<DesktopCore, 'paths' | 'clock'> & { sealer: Sealer }) {
  const { paths, sealer, clock } = dependencies
  // The references are kept below the user data folder, and the cache is given the sealer together
  // with this path.
  const root = join(paths.userData, 'provider-image-refs')
  return { imageReferences: new ImageReferenceCache({ root, sealer, clock }) }
}

/** Gathers what every connection is given. An adapter that is made later is set on it. */
export function startAgentHost(dependencies: HostDependencies): { agentHost: AgentHost } {
  // These adapters are copied into the host by value. Replacing one on `dependencies` afterwards
  // does not reach the host.
  const { paths, state, account, service, buildInfo, webSearchAdapter, browserAdapter, imageReferences } = dependencies

  // Returns the key of the current account, or fails when there is no local session or the runtime
  // is not verified. The status is read on each call, so a runtime that is verified after the host
  // was built is accepted.
  async function authorize(): Promise<string> {
    await account.requireLocalSession({ allowCached: true })
    if (!state.runtimeStatus.verified) throw new DesktopError('RUNTIME_UNAVAILABLE', state.runtimeStatus.message)
    return account.accountKey()
  }

  return {
    agentHost: {
      binary: dependencies.runtimeBinary,
      homeRoot: join(paths.userData, 'divur-accounts'),
      userData: paths.userData,
      serviceOrigin: service.origin,
      authorize,
      models: dependencies.modelSettingsAdapter,
      // Each launch gets a client of its own, with the version of this build.
      createClient: launch => new RuntimeClient(launch, buildInfo.version),
      request: patientRequest,
      webSearchAdapter,
      cloudDriveAdapter: dependencies.cloudDriveAdapter,
      browserAdapter,
      imageReferences,
      validateWorkspace: dependencies.qaWorkspaceGuard?.check,
      grantSequencePreview: dependencies.sequencePreviews.grant,
    },
  }
}

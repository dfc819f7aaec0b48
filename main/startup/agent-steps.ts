/*
 * Prepares what an agent needs before it can work: a check of the bundled runtime, and the
 * settings through which it reaches a model. The settings are bound to an account key, which
 * callers get from `localAuthorize` and hand back as `owner` when they read.
 */
import { join } from 'node:path'
import { developmentProfile, isEnterpriseEdition } from '../../common/build.ts'
import { DesktopError, standardMessages } from '../../common/errors/index.ts'
import { RuntimeClient } from '../agent/index.ts'
import { type BuildInfo, listThirdPartyNotices, RuntimeCheck, readRuntimeStatus } from '../core/index.ts'
import type { Account } from './account-steps.ts'

export async function verifyRuntime(made: Account & { buildInfo: BuildInfo }) {
  const { paths, state, registerHandler } = made
  const target = { folder: join(paths.resources, 'runtime'), platform: process.platform, arch: process.arch }
  state.runtimeStatus = await readRuntimeStatus(target)

  const createClient = (binary: string, home: string) =>
    new RuntimeClient({ binary, home, cwd: home }, made.buildInfo.version)
  const runtimeCheck = new RuntimeCheck({ target, state, createClient })
  // The check is enrolled twice, since an account switch and a shutdown each have to stop one that
  // is still running.
  made.accountSwitch.steps.enrol('stop-runtime-check', () => runtimeCheck.stop())
  made.shutdown.add('runtime-check', () => runtimeCheck.stop())
  registerHandler('vrd:runtime-check', () => runtimeCheck.run())
  registerHandler('vrd:third-party-notices', () => listThirdPartyNotices(target.folder, join(paths.resources, 'legal')))
}

/** How whoever works for an account learns which one it is, and how to reach a model in its name. */
export function makeModelSettings({ account, modelDirectory }: Account) {
  // Without a development profile the left side of the comparison is `undefined`, which isn't
  // `false`, so an ordinary build uses the gateway.
  const usesGateway = !isEnterpriseEdition && developmentProfile?.accountModel !== false
  const localAuthorize = () => account.accountKey()

  async function read(owner: string, selection?: string) {
    // The key is compared at each read, so work begun under one account gets an error after a
    // switch, not the next account's model.
    if (owner !== localAuthorize()) {
      throw new DesktopError(
        'SESSION_CHANGED',
        isEnterpriseEdition ? '本地身份已变更。' : standardMessages.SESSION_CHANGED,
      )
    }
    if (usesGateway) return modelDirectory.gatewayModel(selection)
    // Without the gateway a named model can't be served. Naming none is fine and yields `null`.
    if (selection) throw new DesktopError('MODEL_UNAVAILABLE', '所选模型当前不可用。')
    return null
  }

  const readImageReferenceSettings = (owner: string) =>
    usesGateway ? modelDirectory.gatewayImageSettings(owner) : null
  return { localAuthorize, modelSettingsAdapter: { read, readImageReferenceSettings } }
}

/*
 * Verifies the runtime once at the start, then registers handlers for repeating the check and for
 * listing the notices. The path of the entry program is returned even when verification fails, so
 * whoever uses it must look at `state.runtimeStatus`.
 */
import { join } from 'node:path'
import type { SwitchStepPort } from '../account-port.ts'
import type { DesktopCore } from '../desktop-core.ts'
import { RuntimeCheck, type RuntimeCheckDependencies } from './runtime-check.ts'
import { readRuntimeStatus } from './runtime-distribution.ts'
import { runtimeLayout } from './runtime-layout.ts'
import { listThirdPartyNotices } from './third-party-notices.ts'

export interface RuntimeStatusDependencies
  extends Pick<DesktopCore, 'paths' | 'state' | 'shutdown' | 'registerHandler'> {
  accountSwitch: SwitchStepPort<'stop-runtime-check'>
}

export async function startRuntimeStatus(
  { paths, state, shutdown, registerHandler, accountSwitch }: RuntimeStatusDependencies,
  createClient: RuntimeCheckDependencies['createClient'],
) {
  const target = { folder: join(paths.resources, 'runtime'), platform: process.platform, arch: process.arch }
  state.runtimeStatus = await readRuntimeStatus(target)

  // Each check that gets past verification deletes this folder before and after its run, so
  // nothing else may be kept in it.
  const runtimeCheck = new RuntimeCheck({ target, state, home: join(paths.userData, 'runtime-check'), createClient })
  // An account switch and a shutdown both wait until a running check has cleaned up; without one,
  // `stop` has nothing to wait for.
  accountSwitch.steps.enrol('stop-runtime-check', () => runtimeCheck.stop())
  shutdown.add('runtime-check', () => runtimeCheck.stop())
  registerHandler('vrd:runtime-check', () => runtimeCheck.run())
  registerHandler('vrd:third-party-notices', () => listThirdPartyNotices(target.folder, join(paths.resources, 'legal')))
  return { runtimeBinary: join(target.folder, runtimeLayout(target.platform).entry) }
}

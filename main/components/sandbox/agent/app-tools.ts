/*
 * Answers the agent's questions about which apps exist and which it may submit. Both answers are
 * built from the app list and the verified ids that the call carries.
 */
import type { SandboxApp } from '../../../../common/components/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import { toolContract } from './settings.ts'
import type { ToolCall } from './tool-call.ts'

/** Only these may be submitted by the agent. */
export const verifiedSandboxApps =
  `cdhit mafft featurecounts ncbi_cdd pheatmap esmfold2 esm2 ligand_docking foldseek fpocket
  hmmer meeko mmseqs2 rdkit blast tmalign`.split(/\s+/)

/**
 * These are listed as 'live-compute'; the rest are 'manifest-only'.
 */
const verifiedByComputing = ['rdkit', 'pheatmap']

export function isAvailable(call: ToolCall, { id, active, supported }: SandboxApp): boolean {
  // All three must hold: an active, supported app whose id isn't among the call's verified ones
  // stays unavailable.
  return active && supported && call.verifiedApps.includes(id)
}

export function listApps(call: ToolCall) {
  const apps = call.apps.map(app => ({
    id: app.id,
    name: app.name,
    description: app.description,
    available: isAvailable(call, app),
    verification: verifiedByComputing.includes(app.id) ? 'live-compute' : 'manifest-only',
  }))
  return { contract: toolContract, apps, project: call.project }
}

export function describeApp({ apps, verifiedApps }: ToolCall, { appId }: { appId: string }) {
  const app = apps.find(({ id }) => id === appId)
  if (!app) throw new DesktopError('SANDBOX_APP', '应用不存在。')
  if (verifiedApps.includes(appId)) return app
  // An unverified app can still be read about. The copy overrides supported without changing the
  // entry in the call's own list.
  return { ...app, supported: false, limitation: '此应用未开放智能体自动提交；可查看应用目录说明。' }
}

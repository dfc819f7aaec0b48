/*
 * Submits a billed job for the agent, at most once per tool call. A new call is checked against
 * the catalog and its prepared inputs, approved by the user, saved with a marker and then sent. A
 * repeated call finds its saved record and looks for the job by that marker instead of sending
 * again. Both ways end in `record`, which tracks the job and saves.
 */
import {
  type SandboxApp,
  type SandboxAsset,
  type SandboxJob,
  takesSharedFile,
} from '../../../../common/components/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import { hasOnlyKeys, lookUp } from '../../../../lib/pure/records.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'
import { findByMarker, newMarker } from '../ledger.ts'
import { isAvailable } from './app-tools.ts'
import { type SandboxSubmitCall, toolContract, trackJob } from './settings.ts'
import type { ToolCall } from './tool-call.ts'

interface SubmitArguments {
  appId: string
  version: string
  values: Record<string, string>
  prepared: Record<string, string>
}

export async function submitJob(
  call: ToolCall,
  { appId, version, values, prepared }: SubmitArguments,
): Promise<SandboxJob> {
  const { settings, project, threadId, callId } = call
  // The same call id in another conversation gives another key.
  const callKey = sha256Hex(`${threadId}:${callId}`)
  const earlier = settings.calls[callKey]
  // No approval and no submission here: if the job isn't listed, the call fails as uncertain.
  if (earlier) return record(call, earlier, await findJobOf(call, earlier))

  const app = call.apps.find(({ id }) => id === appId)
  if (!app || !isAvailable(call, app) || app.version !== version) {
    throw new DesktopError('SANDBOX_MANIFEST', '应用不支持或版本已变化，请重新查看应用。')
  }
  // Inputs are checked before the question, so the user isn't asked about files that have changed.
  const assets = await preparedAssets(call, app, prepared)
  // JSON writes a line break within a value as \n, so the parameters stay on their own line of the
  // question.
  const question = [
    '提交 VL 远程计算',
    `项目：${project.name}`,
    `应用：${app.name}`,
    `版本：${version}`,
    `参数：${JSON.stringify(values)}`,
    `输入：${JSON.stringify(Object.values(assets).map(({ name }) => name))}`,
    `计费：${app.pricing}`,
  ]
  // Nothing is recorded yet, so a declined call can be made again and asks again.
  await call.requireApproval(question, '用户未批准计算。')

  const submitted: SandboxSubmitCall = {
    marker: newMarker(),
    projectId: project.id,
    appId,
    threadId,
    callId,
    contract: toolContract,
    manifest: version,
    inputs: prepared,
    createdAt: call.now(),
    status: 'submission_uncertain',
  }
  settings.calls[callKey] = submitted
  // Has to be saved before the submission. If the answer is lost or the program ends, the marker
  // is then still there to find the job by.
  await call.save()
  const job = await call.jobs.submit({ projectId: project.id, appId, version, values, assets }, submitted.marker)
  return record(call, submitted, job)
}

async function findJobOf(call: ToolCall, { projectId, marker }: SandboxSubmitCall): Promise<SandboxJob> {
  // Searches the project of the record, since the local project may have been linked to another
  // one since.
  const job = findByMarker((await call.after(call.jobs.query({ kind: 'jobs', projectId }))).jobs, marker)
  if (!job) throw new DesktopError('SANDBOX_UNCERTAIN', '原提交仍待核对，不会自动重复提交。')
  return job
}

async function record(call: ToolCall, submitted: SandboxSubmitCall, job: SandboxJob): Promise<SandboxJob> {
  trackJob(call.settings, submitted, job)
  await call.save()
  return job
}

async function preparedAssets(call: ToolCall, app: SandboxApp, prepared: Record<string, string>) {
  const allowed = app.fields.filter(takesSharedFile).map(({ key }) => key)
  if (!hasOnlyKeys(prepared, allowed)) {
    const message = `prepared 使用表单字段 key，不是 file_input_key。允许：${allowed.join(', ')}`
    throw new DesktopError('SANDBOX_INPUT_FIELD', message)
  }
  const assets: Record<string, SandboxAsset> = {}
  for (const [key, preparationId] of Object.entries(prepared)) {
    const input = lookUp(call.settings.prepared, preparationId)
    // An unknown preparation id fails here too, as undefined equals no project id.
    if (input?.projectId !== call.project.id || input.threadId !== call.threadId) {
      throw new DesktopError('SANDBOX_INPUT', '输入准备记录不属于当前项目和会话。')
    }
    // Asked for again, because the asset can have changed on the service since its preparation.
    const { size, sha256 } = await call.after(call.requests.sandboxAssetFingerprint(input.asset.id))
    if (size !== input.size || sha256 !== input.sha256) {
      throw new DesktopError('SANDBOX_INPUT_CHANGED', '输入资源已变化，请重新准备和确认。')
    }
    assets[key] = input.asset
  }
  return assets
}

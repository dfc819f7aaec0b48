/*
 * Turns a local file or an existing asset into a prepared input that a later job can name by id. A
 * local file is read, approved and uploaded, while an asset is searched for in the service's
 * pages. Either one is bound to the remote project if needed and fingerprinted by the service. The
 * result is saved with its project and thread.
 */
import { realpath, stat } from 'node:fs/promises'
import { basename, relative, resolve } from 'node:path'
import { type SandboxAsset, type SandboxAssetScope, sandboxAssetPageSize } from '../../../../common/components/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import { isInside } from '../../../../lib/files/walk-inside.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { fieldsOf, isIntegerBetween } from '../../../../lib/pure/records.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'
import { readFileBounded } from '../../../files/index.ts'
import { invalidPath, realWorkspaceOf, type ToolCall } from './tool-call.ts'

const mostAssetPages = 100

type PrepareArguments =
  { source: 'local'; path: string } | { source: 'asset'; assetId: number; scope: SandboxAssetScope }

export async function prepareInputs(call: ToolCall, args: PrepareArguments) {
  const { settings, project, threadId, requests } = call
  const uploaded = args.source === 'local' ? await upload(call, args.path) : undefined
  // An upload without a usable answer leaves asset undefined. The error then asks the user to look
  // in VL first, since the file may have arrived and a retry could upload it twice.
  const asset = args.source === 'asset' ? await pick(call, args.assetId, args.scope) : uploaded?.asset
  if (!asset) throw new DesktopError('SANDBOX_CONTRACT', '上传未返回可引用资源。请先在 VL 核对，勿重复上传。')
  // A fresh upload carries no bindings, so it is always bound here.
  if (!asset.projectBindings?.includes(project.id)) {
    const question = [
      '将 VL 资源关联到当前远程项目',
      `资源：${asset.name}`,
      `项目：${project.name}`,
      '仅关联此文件，不上传其他文件。',
    ]
    // An upload's own approval has named the project.
    if (!uploaded) await call.requireApproval(question, '用户未批准项目资源关联。')
    await bind(call, asset.id)
  }
  const { size, sha256 } = await call.after(requests.sandboxAssetFingerprint(asset.id))
  // Compares the hash of the bytes that were read locally with the one the service reports for the
  // stored asset.
  if (uploaded && uploaded.sha256 !== sha256)
    throw new DesktopError('SANDBOX_INPUT', '上传内容与资源不一致，请核对输入。')
  const preparationId = newId()
  // The thread is kept because a preparation made in one thread is refused in another.
  settings.prepared[preparationId] = { asset, sha256, size, projectId: project.id, threadId, createdAt: call.now() }
  await call.save()
  return { preparationId, name: asset.name, size, sha256, source: args.source }
}

async function upload(call: ToolCall, path: string): Promise<{ asset?: SandboxAsset; sha256: string }> {
  const workspace = await realWorkspaceOf(call)
  // Resolving links first means that a link inside the workspace to a file outside it fails the
  // next check.
  const file = await realpath(resolve(workspace, path))
  if (file === workspace || !isInside(workspace, file)) throw invalidPath('只能上传明确选择的项目内文件。')
  const before = await stat(file)
  if (!before.isFile()) throw invalidPath('请选择普通文件。')
  // Read before the question is asked, so the size and hash that the user approves belong to the
  // very bytes that are uploaded.
  const bytes = await readFileBounded(file, 100 * MiB)
  const sha256 = sha256Hex(bytes)
  const question = [
    '上传本地文件到 VL 资源库',
    `文件：${relative(workspace, file)}`,
    `大小：${bytes.length} bytes`,
    `SHA-256：${sha256}`,
    `目标项目：${call.project.name}`,
    '文件将绑定到上述 VL 项目；上传后资源保留在 VL，取消计算不会删除资源。',
  ]
  await call.requireApproval(question, '用户未批准文件上传。')
  // The user may take a while to answer. A new size or modification time means the approved
  // content is out of date, and nothing is sent.
  const { size, mtimeMs } = await call.after(stat(file))
  if (size !== before.size || mtimeMs !== before.mtimeMs)
    throw new DesktopError('FILE_CHANGED', '文件已变化，请重新准备。')
  const answer = await call.after(call.requests.sandboxUpload(basename(file), bytes))
  const { id, file_name: name, placement_id: placementId } = fieldsOf(fieldsOf(answer).asset)
  // An unusable id or name doesn't throw here; prepareInputs reports it.
  const isUsable = isIntegerBetween(id, 1) && typeof name === 'string'
  return { asset: isUsable ? { id, name, scope: 'library', placementId } : undefined, sha256 }
}

async function pick(call: ToolCall, assetId: number, scope: SandboxAssetScope): Promise<SandboxAsset> {
  for (let page = 1; page <= mostAssetPages; page++) {
    const { items, total } = await call.after(call.jobs.query({ kind: 'assets', scope, page }))
    const asset = items.find(({ id }) => id === assetId)
    if (asset) return asset
    // Stops once the pages read cover the total: with 50 to a page and 120 assets, page 3 is the
    // last, as 150 >= 120.
    if (page * sandboxAssetPageSize >= total) break
  }
  throw new DesktopError('SANDBOX_ASSET', '资源不存在或无访问权限。')
}

async function bind({ after, requests, project }: ToolCall, assetId: number): Promise<void> {
  // Here after is called without its call object, so it must not depend on this.
  const answer = fieldsOf(
    await after(requests.sandboxRequest(`/assets/${assetId}/bind`, 'POST', { project_id: project.id })),
  )
  // The answer must confirm both ids as well as ok, or no input is prepared.
  if (answer.ok !== true || answer.asset_id !== assetId || answer.project_id !== project.id) {
    throw new DesktopError('SANDBOX_INPUT', '资源项目关联未确认，未准备输入。')
  }
}

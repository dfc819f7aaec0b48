/*
 * Works out whether the open files of a task fit into the drives they go to. Files over the size
 * limits are failed and left out, the service is asked page by page, and spaceOf adds up its
 * answers by drive. The totals are stored on the task before a shortfall stops the run.
 */
import * as v from 'valibot'
import { DesktopError } from '../../../../common/errors/index.ts'
import { integerFrom } from '../../../../lib/pure/integer-from.ts'
import { type CloudTransferEntry, openPhases } from '../tasks/task-records.ts'
import { choosePartSize, protocolRequired } from '../upload/capabilities.ts'
import { failEntry } from './entry-failure.ts'
import { knownParentId, type RunContext } from './run-context.ts'

const byteCount = integerFrom(0)
const groupsSchema = v.array(v.object({ scope: v.string(), required_bytes: byteCount, available_bytes: byteCount }))

/** What some files need of one drive, and what that has free. */
type SpaceGroup = v.InferOutput<typeof groupsSchema>[number]

/** Asks whether all that is left fits, before any of it is sent. */
export async function preflight(run: RunContext): Promise<void> {
  const { task, session, capabilities } = run
  const groups: SpaceGroup[] = []
  // At most 200 files in one request, or fewer if the service's own page is smaller.
  const limit = Math.min(200, capabilities.prepare_page_size)
  for await (const page of task.pages({ kind: 'file', phases: openPhases, limit })) {
    const files = await withinLimits(run, page)
    if (files.length > 0) groups.push(...(await askForSpace(run, files)))
  }
  session.check()
  const space = spaceOf(groups)
  // Stored before the throw, so the task holds the numbers behind a refusal.
  task.patch(space)
  if (space.shortfallBytes > 0) {
    throw new DesktopError('CLOUD_QUOTA_PREFLIGHT', '本批次可用空间不足。可移除部分项目，或释放云盘空间后继续。')
  }
}

/** Room in one drive doesn't make up for the lack of it in another. */
export function spaceOf(groups: SpaceGroup[]) {
  const scopes = new Map<string, { required: number; available: number }>()
  for (const { scope, required_bytes, available_bytes } of groups) {
    // The first group of a drive starts from nothing required and from its own free space. Later
    // ones add to the need, while the free space can only fall: 7, then 6, then 9 gives 6.
    const { required = 0, available = available_bytes } = scopes.get(scope) ?? {}
    scopes.set(scope, { required: required + required_bytes, available: Math.min(available, available_bytes) })
  }
  const space = { requiredBytes: 0, availableBytes: 0, shortfallBytes: 0 }
  for (const { required, available } of scopes.values()) {
    space.requiredBytes += required
    space.availableBytes += available
    // Surplus counts as zero here, so it can't offset another drive's shortfall.
    space.shortfallBytes += Math.max(0, required - available)
  }
  return space
}

async function withinLimits(run: RunContext, page: CloudTransferEntry[]): Promise<CloudTransferEntry[]> {
  const files: CloudTransferEntry[] = []
  for (const entry of page) {
    try {
      // Called only for its throw; the size itself is chosen again when the file is hashed.
      choosePartSize(entry.size, run.capabilities)
      files.push(entry)
    } catch (error) {
      await failEntry(run, entry, error)
    }
  }
  return files
}

async function askForSpace(run: RunContext, files: CloudTransferEntry[]): Promise<SpaceGroup[]> {
  // A parent folder that hasn't been made yet has no node, so its files are counted against the
  // task's own destination.
  const items = files.map(entry => ({
    operation_id: entry.operationId,
    parent_id: knownParentId(run, entry) ?? run.record.parentId,
    size_bytes: entry.size,
    version_node_id: entry.versionNodeId,
    expected_version_id: entry.expectedVersionId,
  }))
  const { groups } = await run.session.post('/v1/drive/transfers/preflight', { items })
  // An answer without a list is taken for a service that lacks this feature, and one with
  // malformed groups for a broken reply.
  if (!Array.isArray(groups)) throw protocolRequired('当前服务尚未支持批量上传，请升级服务后继续。')
  if (!v.is(groupsSchema, groups)) throw new DesktopError('CLOUD_PROTOCOL_INVALID', '空间预检数据无效。')
  return groups
}

import type { CloudEntryPhase } from '../../../../common/drive/index.ts'
import { toDesktopError } from '../../../../common/errors/index.ts'
import { fieldsOf, textOf } from '../../../../lib/pure/records.ts'
import type { CloudTransferEntry, EntryPatch, Succession } from '../tasks/task-records.ts'
import { releaseEntry } from '../upload/releases.ts'
import { sourceChangedMessage } from '../upload/upload-source.ts'
import type { RunContext } from './run-context.ts'

type Outcome = [phase: CloudEntryPhase, message: string]

const sourceChanged: Outcome = ['source-changed', sourceChangedMessage]
const unreadable: Outcome = ['failed', '无法读取此项目，请检查本机文件权限。']

const outcomes = new Map<string, Outcome>([
  ['CLOUD_FILE_CHANGED', sourceChanged],
  ['ENOENT', sourceChanged],
  ['ENOTDIR', sourceChanged],
  ['IDEMPOTENCY_CONFLICT', sourceChanged],
  ['CLOUD_NAME_EXISTS', ['conflict', '云盘已有同名项目，请跳过、保留两份或选择合并。']],
  ['CLOUD_QUOTA_EXCEEDED', ['quota', '可用空间不足，释放空间后继续。']],
  ['EACCES', unreadable],
  ['EPERM', unreadable],
])

export const codeOf = (error: unknown) => textOf(fieldsOf(error).code)

function failurePatch(error: unknown, { versionNodeId, expectedVersionId }: Succession): EntryPatch {
  const code = codeOf(error) ?? 'CLOUD_TRANSFER_FAILED'
  const { message: ownMessage, details = {} } = toDesktopError(error)
  const [phase, message] = outcomes.get(code) ?? ['failed', ownMessage]
  return {
    phase,
    message,
    code,
    existingId: textOf(details.existing_node_id),
    existingKind: textOf(details.existing_kind),
    // A new version stays tied to the one that the user saw, or its retry could replace a colleague's newer one.
    expectedVersionId: versionNodeId ? expectedVersionId : textOf(details.expected_version_id),
  }
}

/** A pause or a change of account is no failure of the entry: it is thrown on, and ends the run. */
export async function failEntry(run: RunContext, entry: CloudTransferEntry, error: unknown): Promise<void> {
  run.session.check()
  const failed = run.task.save(entry.seq, failurePatch(error, entry))
  if (failed.phase !== 'source-changed') return
  // Whatever the user decides about the entry releases it again.
  await releaseEntry(run.task, failed, () => run.session).catch(() => {})
}

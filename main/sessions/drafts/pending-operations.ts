import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { isOperationId } from '../../../common/projects/index.ts'
import { fieldsOf, isRecord } from '../../../lib/pure/records.ts'
import { draftKeys, invalidDraft } from './draft-keys.ts'
import { sentIdOf } from './stored-operations.ts'

// An operation is written down before it is sent. Until its outcome is known it may be repeated as it is, or closed
// by somebody who knows its id, but never altered or pushed aside: that could make it happen twice.

export type DraftChange = { kind: 'write' | 'clear'; key: string; value?: unknown }

const member = (value: unknown, name: string) => fieldsOf(value)[name]
const differ = (a: unknown, b: unknown) => JSON.stringify(a) !== JSON.stringify(b)

export function checkPlanOperation({ kind, value }: DraftChange, stored: unknown): void {
  const id = sentIdOf(value) ?? member(value, 'cleared_operation_id')
  if (kind !== 'write' || !isOperationId(id)) throw invalidInput('计划操作记录需要原操作标识。')
  if ((sentIdOf(stored) ?? id) !== id) throw new DesktopError('PLAN_OPERATION_PENDING', '请先核对原来的计划操作。')
  const storedBody = member(stored, 'body')
  const body = member(value, 'body')
  if (storedBody && body && differ(storedBody, body)) {
    throw new DesktopError('PLAN_IDEMPOTENCY_CONFLICT', '不能改变原计划操作的内容。')
  }
}

const cloudOperationPending = () => new DesktopError('CLOUD_OPERATION_PENDING', '请先确认上一个云端操作的结果。')

/** Two keys share the one place for a pending cloud operation. */
export async function checkCloudOperation(
  { kind, key, value }: DraftChange,
  read: (key: string) => Promise<unknown>,
): Promise<void> {
  const isSidebar = key === draftKeys.cloudSidebarPending
  const idOf = (operation: unknown) => (isSidebar ? member(operation, 'id') : sentIdOf(operation))
  const id = kind === 'write' ? idOf(value) : member(value, 'operation_id')
  if (!isOperationId(id)) throw invalidInput('无效的云端操作。')

  const stored = await read(key)
  if (stored !== null && idOf(stored) !== id) throw cloudOperationPending()
  if (kind === 'clear') return
  if (stored !== null && differ(stored, value)) {
    throw new DesktopError('CLOUD_IDEMPOTENCY_CONFLICT', '不能修改已提交的云端操作。')
  }
  const otherKey = isSidebar ? draftKeys.cloudComputerPending : draftKeys.cloudSidebarPending
  if ((await read(otherKey)) !== null) throw cloudOperationPending()
}

/** What a write or a clear of the plans stores. The move to the cloud and the decisions on proposals are not the caller's to change. */
export function plansWorkspaceAfter({ kind, value }: DraftChange, stored: unknown): object {
  if (member(stored, 'cloudAuthority')) {
    throw new DesktopError('PLAN_CLOUD_AUTHORITY', '旧计划已进入云端迁移，仅可查看原始记录。')
  }
  const workspace = kind === 'clear' ? { plans: [] } : value
  if (!isRecord(workspace)) throw invalidDraft()
  const { cloudAuthority, ...written } = workspace
  return { ...written, proposalDecisions: member(stored, 'proposalDecisions') ?? {} }
}

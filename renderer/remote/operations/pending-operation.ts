import * as v from 'valibot'
import { DesktopRequestClient, raiseWindowEvent, valueOrThrow } from '../../base/index.ts'
import { cloudServiceRoot } from '../client/index.ts'
import { attachmentSchema } from '../client/records.ts'

const key = 'cloud-computer-pending-v1'

/** Of a message, so that it can be shown while it is on its way. */
const previewSchema = v.optional(v.object({ attachments: v.array(attachmentSchema), sentAt: v.number() }))

const operationSchema = v.object({
  /** Below the service's root. */
  path: v.string(),
  body: v.looseObject({ operation_id: v.string() }),
})

/** Written down before it is posted, and kept until its receipt. The drafts store holds one for each account. */
export type CloudPendingOperation = v.InferOutput<typeof operationSchema> & {
  preview?: v.InferOutput<typeof previewSchema>
}

export async function readCloudPendingOperation(revision: number): Promise<CloudPendingOperation | null> {
  const stored = valueOrThrow(await window.desktop.businessDraft({ kind: 'read', key, revision }))
  if (stored === null) return null
  if (!v.is(operationSchema, stored)) throw new Error('无效的云端操作。')
  // Not the parsed copy: a repeated write has to be the very same text.
  const operation: CloudPendingOperation = stored
  // Another version may have stored another preview. The operation is settled without it.
  return v.is(previewSchema, operation.preview) ? operation : { ...operation, preview: undefined }
}

export async function writeCloudPendingOperation(revision: number, operation: CloudPendingOperation): Promise<void> {
  valueOrThrow(await window.desktop.businessDraft({ kind: 'write', key, revision, value: operation }))
  raiseWindowEvent('vrd:cloud-pending-changed', { revision, operationId: operation.body.operation_id })
}

export async function clearCloudPendingOperation(revision: number, operation_id: string): Promise<void> {
  valueOrThrow(await window.desktop.businessDraft({ kind: 'clear', key, revision, value: { operation_id } }))
}

/** It can't be called off: what was stored is to arrive, also when its view has gone. */
export async function postCloudOperation(
  revision: number,
  operation: CloudPendingOperation,
  store = false,
): Promise<unknown> {
  if (store) await writeCloudPendingOperation(revision, operation)
  return DesktopRequestClient.post(cloudServiceRoot + operation.path, operation.body, { revision })
}

export function isTaskSubmissionPath({ path }: Pick<CloudPendingOperation, 'path'>): boolean {
  return /^\/computers\/[0-9a-f]{32}\/task-submissions$/.test(path)
}

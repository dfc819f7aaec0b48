/*
 * Turns the attachment references of a remote message into session attachments. Count, duplicates
 * and total size are checked before anything is fetched. Then each file in turn is read, compared
 * with its declared size and digest, and handed to the agent connection.
 */
import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import { attachmentLimits, type StagedAttachment } from '../../../common/files/index.ts'
import type { RemoteAttachment } from '../../../common/remote/index.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { AgentConnection } from '../../agent/index.ts'
import { withoutDataUrl } from '../../sessions/index.ts'
import type { OperationStep } from './operation-step.ts'

const reference = v.object({
  id: v.string(),
  name: v.string(),
  size: v.pipe(v.number(), v.safeInteger(), v.minValue(1), v.maxValue(attachmentLimits.fileBytes)),
  sha256: v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/)),
})

/** Fetches the files that a message names, and makes them attachments of the session. */
export async function stageAttachments(
  step: OperationStep,
  references: RemoteAttachment[],
  connection: AgentConnection,
): Promise<StagedAttachment[]> {
  checkLimits(references)
  const staged: StagedAttachment[] = []
  for (const it of references) {
    if (!step.readAttachment || !v.is(reference, it)) throw new DesktopError('INVALID_ATTACHMENT', '附件引用无效。')
    const bytes = await step.after(step.readAttachment(it, step.operation.operation_id))
    // The lengths are compared first, so the digest is computed only for bytes of the declared
    // size.
    if (bytes.length !== it.size || sha256Hex(bytes) !== it.sha256) {
      throw new DesktopError('INVALID_ATTACHMENT', '附件校验失败。')
    }
    const attachment = await step.after(connection.addAttachment({ name: it.name, bytes }))
    // The key is the id that the connection gave the file, not the `id` of the client's reference.
    step.context.data.managedAttachments[attachment.id] = withoutDataUrl(attachment)
    staged.push(attachment)
  }
  return staged
}

function checkLimits(references: RemoteAttachment[]): void {
  // Ids `a` and `a` give 1 distinct for 2 references, which is refused. A null entry gets through
  // here, as its size makes the sum NaN and no comparison with NaN is true; the schema in
  // `stageAttachments` then refuses it.
  const distinct = new Set(references.map(it => it?.id)).size
  const totalBytes = references.reduce((sum, it) => sum + it?.size, 0)
  if (distinct < references.length || distinct > attachmentLimits.count || totalBytes > attachmentLimits.totalBytes) {
    throw new DesktopError('ATTACHMENT_LIMIT', '每条消息最多 8 个附件，总计 40 MiB。')
  }
}

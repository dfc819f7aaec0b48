/*
 * Checks the parts of a message and throws at the first rule that is broken. The attachment rule
 * is written once in `fitsOneMessage`, which answers yes or no, and `checkAttachmentSizes` turns a
 * no into the refusal.
 */
import { maxMessageLength } from '../../../common/conversation/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { attachmentLimits } from '../../../common/files/index.ts'
import { type AgentEffort, isAgentEffort } from '../../../common/settings/index.ts'
import type { DraftContent } from '../../../common/workbench/index.ts'
import { matches } from '../../../lib/pure/records.ts'

export function checkModelId(value: unknown): string {
  // One to 200 characters, with no whitespace or control characters anywhere.
  if (!matches(value, /^[^\s\x00-\x1f\x7f]{1,200}$/)) throw invalidInput('无效模型。')
  return value
}

export function checkEffort(value: unknown): AgentEffort {
  if (!isAgentEffort(value)) throw invalidInput('无效推理强度。')
  return value
}

export function fitsOneMessage(attachmentSizes: readonly number[]): boolean {
  const totalBytes = attachmentSizes.reduce((sum, size) => sum + size, 0)
  // Both limits are inclusive, and an empty list sums to 0.
  return attachmentSizes.length <= attachmentLimits.count && totalBytes <= attachmentLimits.totalBytes
}

export function checkAttachmentSizes(sizes: readonly number[]): void {
  if (!fitsOneMessage(sizes)) throw new DesktopError('ATTACHMENT_LIMIT', '每条消息最多 8 个附件，总计 40 MiB。')
}

export function validateQueueDraft({ text, attachments }: DraftContent): void {
  // Blank text passes if there is an attachment; the length below counts the untrimmed text.
  const isEmpty = !text.trim() && attachments.length === 0
  if (isEmpty || text.length > maxMessageLength) throw invalidInput('请输入文字或添加附件。')
  checkAttachmentSizes(attachments.map(({ size }) => size))
}

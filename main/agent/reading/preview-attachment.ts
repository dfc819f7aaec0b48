/*
 * Opens the stored copy of an attachment, but only if the named user message lists it. The account
 * is compared again after the copy is read, so a preview that a change of account overtakes is
 * withheld.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { VersionedPreviewFile } from '../../../common/files/index.ts'
import { type AttachmentPreviewOptions, previewAttachmentCopy } from '../messages/attachment-preview.ts'
import { type ReadingHost, requireAccount } from './reading-host.ts'

const accountChanged = '账号已切换，请重新打开附件。'

export async function previewAttachment(
  host: ReadingHost,
  itemId: string,
  attachmentId: string,
  options?: AttachmentPreviewOptions,
): Promise<VersionedPreviewFile> {
  await host.guard()
  const { owner } = host
  // The thread is left out, unlike in `conversationFence`: moving to another conversation doesn't
  // make the preview fail.
  const fence = new Fence(() => [host.owner, host.epoch], 'ACCOUNT_CHANGED', accountChanged)
  const message = host.state.items.find(({ id, type }) => id === itemId && type === 'userMessage')
  const attachment = message?.attachments?.find(({ id }) => id === attachmentId)
  if (!attachment) throw new DesktopError('INVALID_ATTACHMENT', '此消息未包含该附件。')
  const preview = await previewAttachmentCopy(host.attachmentRoot, attachment, options)
  await requireAccount(host, owner, accountChanged)
  fence.check()
  return preview
}

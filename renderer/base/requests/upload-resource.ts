import type { ResourceTransferAnswers, ResourceTransferStep, UploadReply } from '../../../common/drive/index.ts'
import { accountChangedMessage } from '../../../common/errors/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { raiseWindowEvent } from '../window-events.ts'
import { isSessionFailure } from './request-error.ts'

/** The largest chunk that the main process takes, and all of the file that is in memory at once. */
const sliceBytes = MiB

/** Hands a file to the main process slice by slice, which then uploads it to the resource library. */
export async function uploadResourceInChunks(
  file: File,
  folderId: number | null,
  revision: number,
  signal?: AbortSignal,
): Promise<UploadReply> {
  await checkRevision(revision)
  signal?.throwIfAborted()
  const { token } = await sendResourceTransfer({ kind: 'begin', name: file.name, size: file.size, folderId }, revision)
  if (!token) throw new Error('上传未初始化。')

  // After a finished upload the token is gone and this fails; after anything else it discards the partial file.
  const discard = () => sendResourceTransfer({ kind: 'cancel', token }, revision).catch(() => {})
  signal?.addEventListener('abort', discard, { once: true })
  try {
    await sendSlices(file, token, revision, signal)
    signal?.throwIfAborted()
    raiseWindowEvent('vrd:resource-progress', { name: file.name, phase: '正在上传，等待服务器确认', percent: 100 })
    const { reply } = await sendResourceTransfer({ kind: 'upload', token }, revision)
    signal?.throwIfAborted()
    if (!reply) throw new Error('上传结果未确认，请刷新资源库核对后再重试。')
    return reply
  } catch (error) {
    // Calling off drops the token, so the step in flight fails too; the caller should hear of its own reason.
    signal?.throwIfAborted()
    throw error
  } finally {
    signal?.removeEventListener('abort', discard)
    await discard()
    raiseWindowEvent('vrd:resource-progress', null)
  }
}

async function sendSlices(file: File, token: string, revision: number, signal?: AbortSignal): Promise<void> {
  for (let offset = 0; offset < file.size; offset += sliceBytes) {
    signal?.throwIfAborted()
    const bytes = new Uint8Array(await file.slice(offset, offset + sliceBytes).arrayBuffer())
    await sendResourceTransfer({ kind: 'chunk', token, offset, bytes }, revision)
    const percent = Math.round(((offset + bytes.length) / file.size) * 100)
    raiseWindowEvent('vrd:resource-progress', { name: file.name, phase: '准备上传', percent })
  }
}

async function checkRevision(revision: number): Promise<void> {
  const snapshot = await window.desktop.snapshot()
  if (!snapshot.ok) throw new Error(snapshot.message)
  if (snapshot.value.account.revision !== revision) throw new Error(accountChangedMessage)
}

async function sendResourceTransfer<Kind extends ResourceTransferStep['kind']>(
  step: ResourceTransferStep & { kind: Kind },
  revision: number,
): Promise<ResourceTransferAnswers[Kind]> {
  const result = await window.desktop.resourceTransfer<Kind>({ ...step, revision })
  if (result.ok) return result.value
  if (isSessionFailure(result.code)) raiseWindowEvent('vrd:account-changed')
  throw new Error(result.message)
}

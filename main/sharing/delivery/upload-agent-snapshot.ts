/*
 * Publishes an agent share as a snapshot in a single request and keeps the snapshot's id in the
 * record. Text goes out as it stands, while a record first has its staged pictures read back and
 * compared with the payload, so a changed picture stops the share before anything is posted.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import { isServiceId } from '../../../common/sharing/index.ts'
import { dataUrlOf } from '../../files/index.ts'
import type { AgentRecordPayload, AgentTextPayload, ShareImage, StagedImage } from '../outbox/payloads.ts'
import { shareKey } from '../share-call.ts'
import { checkShareImage } from '../sources/agent/share-image.ts'
import type { RecordRun } from './record-run.ts'

export async function uploadAgentSnapshot(
  run: RecordRun,
  payload: AgentTextPayload | AgentRecordPayload<StagedImage>,
): Promise<void> {
  const { record, call } = run
  const key = shareKey(record.id)
  const { snapshot_id, status } =
    'images' in payload
      ? await call.post('snapshots/agent-record', key, { ...payload, images: await readImages(run, payload.images) })
      : await call.post('snapshots/agent-text', key, payload)
  if (!isServiceId('snapshot', snapshot_id) || status !== 'active') throw new Error('Invalid snapshot')
  // Set after the reply has passed the check and saved at once, so that the id outlasts this turn.
  record.snapshotId = snapshot_id
  await run.save()
}

async function readImages(run: RecordRun, staged: StagedImage[]): Promise<ShareImage[]> {
  const images: ShareImage[] = []
  for (const stored of staged) {
    const { bytes } = await run.readStaged(stored)
    const image = checkShareImage(dataUrlOf(stored.mime_type, bytes), stored.name)
    // The picture rebuilt from the staged bytes must carry the id and name that the payload holds;
    // one mismatch ends the upload.
    if (image.id !== stored.id || image.name !== stored.name) {
      throw new DesktopError('SHARE_IMAGE_CHANGED', '冻结图片校验失败，已暂停发送。')
    }
    images.push(image)
  }
  return images
}

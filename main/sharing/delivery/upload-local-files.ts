/*
 * Uploads frozen local files into one snapshot and then finalizes it. The manifest is announced
 * first, and the reply names the files that the service holds already, so a repeated turn sends
 * just the rest. Each remaining file is put together from its staged chunks in one shared buffer,
 * checked against its recorded size and hash, and uploaded before the next one is read.
 */
import { createHash } from 'node:crypto'
import type { AttachmentReference } from '../../../common/drafts/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { folderShareLimits, isServiceId } from '../../../common/sharing/index.ts'
import type { LocalEntry, LocalFilesPayload } from '../outbox/payloads.ts'
import { shareKey } from '../share-call.ts'
import type { RecordRun } from './record-run.ts'

/** Nothing is stored for each file: the service says which ones it has. */
export async function uploadLocalFiles(run: RecordRun, payload: LocalFilesPayload): Promise<void> {
  const { record, call } = run
  const uploaded = await announce(run, payload)
  const path = `snapshots/${record.snapshotId}/local-files`
  // One for all files: memory that is new to the process costs more than what is done in it.
  const room = Buffer.alloc(Math.max(...payload.entries.map(entry => entry.size_bytes)))
  // The index counts skipped files as well, so a file has the same upload key on every turn,
  // whatever was uploaded before.
  for (const [index, { id, chunks }] of payload.files.entries()) {
    if (run.isCancelled()) return
    if (uploaded.includes(id)) continue
    const entry = payload.entries.find(entry => entry.id === id)
    const bytes = await readFrozenFile(run, entry, chunks, room)
    const receipt = await call.upload(`${path}/${id}`, `${shareKey(record.id)}-file-${index}`, bytes)
    if (
      receipt.snapshot_id !== record.snapshotId ||
      !Array.isArray(receipt.uploaded) ||
      !receipt.uploaded.includes(id)
    ) {
      throw new Error('Invalid file upload receipt')
    }
  }
  // Looked at again after the last upload, since finalizing would complete a snapshot that the
  // user has cancelled.
  if (run.isCancelled()) return
  const { snapshot_id, status } = await call.post(`${path}/finalize`, shareKey(record.id))
  if (snapshot_id !== record.snapshotId || status !== 'active') throw new Error('Incomplete files')
  record.filesReady = true
  await run.save()
}

/** Returns the ids of the files that the service holds already. */
async function announce(
  { record, call, save }: RecordRun,
  { files, ...manifest }: LocalFilesPayload,
): Promise<unknown[]> {
  // The chunk references in `files` stay out of the request; the rest of the payload is the
  // manifest.
  const { snapshot_id, status, uploaded } = await call.post('snapshots/local-files', shareKey(record.id), manifest)
  if (
    !isServiceId('snapshot', snapshot_id) ||
    snapshot_id !== (record.snapshotId ?? snapshot_id) ||
    (status !== 'preparing' && status !== 'active') ||
    !Array.isArray(uploaded) ||
    !uploaded.every(id => files.some(file => file.id === id))
  ) {
    throw new Error('Invalid file preparation')
  }
  record.snapshotId = snapshot_id
  // Stored before any file goes up, so that a later turn can insist on the same snapshot id.
  await save()
  return uploaded
}

/** Joined and hashed chunk by chunk, so that 100 MiB never hold the thread in one piece. */
async function readFrozenFile(
  run: RecordRun,
  entry: LocalEntry | undefined,
  chunks: AttachmentReference[],
  room: Uint8Array,
): Promise<Uint8Array> {
  if (!entry) throw new Error('Invalid frozen file')
  // A view into the shared buffer, not a copy: the next file overwrites it, so the caller must
  // finish with the bytes first.
  const whole = room.subarray(0, entry.size_bytes)
  const hash = createHash('sha256')
  let length = 0
  for (const chunk of chunks) {
    const { bytes } = await run.readStaged(chunk)
    // A chunk may not run past the end of the file. With 8 of 10 bytes filled, a chunk of 3 is
    // refused because 2 are left.
    if (bytes.length > Math.min(whole.length - length, folderShareLimits.chunkBytes))
      throw new Error('Invalid frozen file')
    whole.set(bytes, length)
    hash.update(bytes)
    length += bytes.length
  }
  // A missing chunk shows as a short length; without this check the tail would hold bytes of an
  // earlier file.
  if (length !== whole.length || hash.digest('hex') !== entry.content_sha256) {
    throw new DesktopError('SHARE_FILE_CHANGED', '冻结文件校验失败，已暂停发送。')
  }
  return whole
}

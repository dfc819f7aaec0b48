/*
 * Turns a confirmed draft into a record of the outbox, with its payload, lifetime and targets
 * fixed from then on. The checks that need only the draft and the service's flags run first, then
 * the payload is read, room is made for it, and the images are staged. Staging goes through one
 * function that remembers each reference, so that a failure at any step, the final write included,
 * can discard them all.
 */
import type { AttachmentReference, DraftFile } from '../../../common/drafts/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { isShareTimestamp, type ShareDraft, shareExpiresAt } from '../../../common/sharing/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { jsonSize } from '../../../lib/pure/text/utf8-size.ts'
import { type ShareCall, shareKey } from '../share-call.ts'
import type { AgentSources } from '../sources/agent/agent-sources.ts'
import type { DirectForwardSources } from '../sources/direct-forward-sources.ts'
import type { LocalFilesSource, Stage } from '../sources/files/local-files-source.ts'
import type { LibraryShareSources } from '../sources/library-share-sources.ts'
import { makeRoom } from '../stored-list.ts'
import { allowancesOf, offeredPayload, requireDraftOffered } from './capabilities.ts'
import { isRecipient } from './draft-rules.ts'
import type { Outbox } from './outbox.ts'
import type { FrozenPayload, StagedImage, StoredPayload } from './payloads.ts'
import type { ShareQueuedJob } from './queued-jobs.ts'
import type { ShareOutboxRecord, ShareTarget } from './share-record.ts'

export interface FreezingDependencies {
  clock: Clock
  outbox: Outbox
  sources: { agent: AgentSources; direct: DirectForwardSources; library: LibraryShareSources; files: LocalFilesSource }
}

/**
 * What one freezing works with. If `queued` is set, its lifetime is used, and so is its frozen
 * agent payload where it has one.
 */
interface Freezing extends FreezingDependencies {
  draft: ShareDraft
  queued: ShareQueuedJob | undefined
  call: ShareCall
  /** The same call, which also ends when the share is cancelled. */
  preparing: ShareCall
}

/**
 * Counts the new record too: `recordsWithRoom` keeps at most 49 others.
 */
const maxRecords = 50

/** Adds the draft's record to the outbox. A failure leaves nothing of it behind. */
export async function freezeDraft(freezing: Freezing): Promise<void> {
  const { outbox, call } = freezing
  const staged: AttachmentReference[] = []
  // A reference is noted only once its file is staged, and `check` comes first, so a call that has
  // ended stages nothing more.
  async function stage(file: DraftFile): Promise<AttachmentReference> {
    call.check()
    const reference = await outbox.stage(file)
    staged.push(reference)
    return reference
  }
  try {
    await outbox.write(call, await recordsWithDraft(freezing, stage))
  } catch (error) {
    await outbox.discard(staged)
    throw error
  }
}

/**
 * The order matters. The payload has to exist before its size can be set against the limit, and
 * images are staged only after that, so a full outbox costs no staging of them.
 */
async function recordsWithDraft(freezing: Freezing, stage: Stage): Promise<ShareOutboxRecord[]> {
  const { clock, outbox, draft, call, preparing } = freezing
  const { createdAt, expiresAt } = lifetimeOf(freezing)
  preparing.check()
  if (!draft.recipients.every(isRecipient)) throw invalidInput('接收方无效。')
  const offered = fieldsOf((await call.bootstrap()).sharing_capabilities)
  requireDraftOffered(offered, draft, expiresAt)
  const frozen = offeredPayload(offered, await call.guard(() => payloadOf(freezing, stage)))
  // The payload's share of the 16 MiB is taken off first: one of 4 MiB leaves 12 MiB for the
  // records kept. Images are still counted here as base64, which the stored record no longer
  // holds.
  const kept = recordsWithRoom(await outbox.read(call), clock.now(), 16 * MiB - jsonSize(frozen))
  const allowances = allowancesOf(offered, draft)
  const payload = await withStagedImages(frozen, stage)
  const summary = { id: draft.id, title: payload.title, createdAt, expiresAt, status: 'pending' } as const
  // The record is appended, which keeps the oldest first. Its draft is a clone, so later changes
  // to the caller's object don't reach it.
  return [
    ...kept,
    { version: 1, ...summary, draft: structuredClone(draft), payload, targets: targetsOf(draft), ...allowances },
  ]
}

/**
 * A queued job keeps the times it was given, so waiting or resuming doesn't prolong the share.
 * Only a draft without a job counts from now.
 */
function lifetimeOf({ clock, draft, queued }: Freezing): Pick<ShareOutboxRecord, 'createdAt' | 'expiresAt'> {
  const now = clock.now()
  const fromNow = { createdAt: new Date(now).toISOString(), expiresAt: shareExpiresAt(draft.duration, now) }
  const lifetime = queued?.job ?? fromNow
  if (!isShareTimestamp(lifetime.expiresAt)) throw invalidInput('分享有效期无效。')
  return lifetime
}

/**
 * Preparation runs under `preparing`, so a cancelled share stops reading. Only local files get
 * `stage` here; the images of an agent record follow in `withStagedImages`.
 */
async function payloadOf(freezing: Freezing, stage: Stage): Promise<FrozenPayload> {
  const { clock, sources, outbox, draft, queued, call, preparing } = freezing
  switch (draft.source.kind) {
    case 'collaboration_messages':
      return sources.direct.prepare(draft, preparing)
    case 'library_objects':
      return sources.library.prepare(draft, preparing)
    case 'local_files':
      // Asked ahead too, since staging a gigabyte in vain takes long.
      recordsWithRoom(await outbox.read(call), clock.now(), 15 * MiB)
      return sources.files.prepare(draft, preparing, stage)
    case 'agent_transcript':
      // The frozen payload wins over a fresh reading, so what goes out is what the user confirmed,
      // even if the session has moved on.
      return queued?.frozenAgent ?? sources.agent.freezeAnew(draft, preparing)
  }
}

/**
 * Each record is measured once, since `makeRoom` may ask about several lists. The function passed
 * to it says whether a list is still too full, by number or by bytes.
 */
function recordsWithRoom(records: readonly ShareOutboxRecord[], now: number, maxBytes: number): ShareOutboxRecord[] {
  const sizes = new Map(records.map(record => [record, jsonSize(record)]))
  const sizeOf = (kept: readonly ShareOutboxRecord[]) => kept.reduce((sum, each) => sum + (sizes.get(each) ?? 0), 0)
  const kept = makeRoom(records, now, each => each.length >= maxRecords || sizeOf(each) > maxBytes)
  if (!kept) throw new DesktopError('SHARE_OUTBOX_FULL', '分享记录已达本地容量上限，请先处理未完成的投递。')
  return kept
}

/**
 * Only an agent record carries its images inline. Each is replaced by a reference to its staged
 * file, so the outbox's JSON doesn't hold the bytes.
 */
async function withStagedImages(payload: FrozenPayload, stage: Stage): Promise<StoredPayload> {
  if (payload.schema_version !== 'vrd.agent-record-snapshot/v1') return payload
  const images: StagedImage[] = []
  for (const { id, name, mime_type, data_base64 } of payload.images) {
    const reference = await stage({ name, type: mime_type, bytes: Buffer.from(data_base64, 'base64') })
    images.push({ id, name, mime_type, ...reference })
  }
  return { ...payload, images }
}

/**
 * The index keeps the keys of a share's targets apart, even if one recipient is listed twice.
 */
function targetsOf({ id, recipients }: ShareDraft): ShareTarget[] {
  return recipients.map((recipient, index) => ({
    id: recipient.id,
    kind: recipient.kind,
    status: 'pending',
    messageIds: [],
    key: `${shareKey(id)}-target-${index}`,
  }))
}

/*
 * Compares a draft with the flags that the service announces, in three steps.
 * `requireDraftOffered` refuses what the draft alone gives away, `offeredPayload` judges the
 * finished payload by its schema version, and `allowancesOf` settles what recipients may do. A
 * wrong draft raises an input error, and a missing flag raises `SHARE_DISABLED`.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { holdsFiles, type ShareDraft } from '../../../common/sharing/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import type { FrozenPayload } from './payloads.ts'
import type { ShareOutboxRecord } from './share-record.ts'

/** A flag counts only when it is exactly true. */
export type SharingCapabilities = Record<string, unknown>

type Allowances = Pick<ShareOutboxRecord, 'allowForward' | 'allowSaveCopy' | 'allowDownload'>

/**
 * The `Record` type demands an entry for each schema version, so a new kind of payload doesn't
 * compile until it has a flag.
 */
const payloadFlags: Record<FrozenPayload['schema_version'], string> = {
  'vrd.agent-record-snapshot/v1': 'agent_record_snapshot',
  'vrd.agent-text-snapshot/v1': 'agent_text_snapshot',
  'vrd.direct-forward/v1': 'direct_forward',
  'vrd.direct-record/v1': 'direct_merged',
  'vrd.library-objects/v1': 'library_objects_snapshot',
  'vrd.local-files-snapshot/v1': 'local_files_snapshot',
}

const disabled = (message: string) => new DesktopError('SHARE_DISABLED', message)

/** What can be told before anything is read or staged. */
export function requireDraftOffered(
  offered: SharingCapabilities,
  { delivery, source }: ShareDraft,
  expiresAt: string | null,
): void {
  if (expiresAt === null && offered.permanent_shares !== true) {
    throw disabled('当前服务端尚未支持永久分享，请升级服务后重试。')
  }
  // A wrong delivery is the draft's own fault, so it is refused before the service's flag is
  // looked at.
  if (delivery && (delivery !== 'attachment' || !holdsFiles(source))) throw invalidInput('无效的附件来源。')
  if (delivery && offered.single_file_attachment !== true) throw disabled('此服务端尚未开启附件发送。')
  if (source.kind === 'local_files' && offered.local_files_snapshot !== true)
    throw disabled('此服务端尚未开启文件分享。')
}

/** Returns it without what the service doesn't take. */
export function offeredPayload(offered: SharingCapabilities, payload: FrozenPayload): FrozenPayload {
  // Publication as a whole and the payload's own kind must both be offered.
  const flags = [offered.publication, offered[payloadFlags[payload.schema_version]]]
  if (offered.schema_version !== 'vrd.sharing-capabilities/v1' || flags.some(flag => flag !== true)) {
    throw disabled('此服务端尚未开启所选图文分享能力。')
  }
  if (offered.agent_source_context === true || !('source_context' in payload)) return payload
  const { source_context: _, ...rest } = payload
  return rest
}

export function allowancesOf(offered: SharingCapabilities, { source, permissions }: ShareDraft): Allowances {
  const allowForward = offered.direct_forward === true
  const allowSaveCopy = offered.save_copy === true && holdsFiles(source)
  // Without explicit permissions the share gets all that is offered, and `allowDownload` stays
  // unset.
  if (!permissions) return { allowForward, allowSaveCopy }
  const { download, saveCopy, forward } = fieldsOf(permissions)
  if (typeof download !== 'boolean' || typeof saveCopy !== 'boolean' || typeof forward !== 'boolean') {
    throw invalidInput('分享权限无效。')
  }
  // A permission that can't be granted is refused, not quietly lowered. Declining one is fine even
  // where the service doesn't offer it.
  if ((forward && !allowForward) || (saveCopy && !allowSaveCopy) || (download && !holdsFiles(source))) {
    throw disabled('所选分享权限尚不可用。')
  }
  // The dialog offers no such choice for messages and always says no, which would lock the files in a merged record.
  const isChosen = source.kind !== 'collaboration_messages'
  return { allowForward: forward, allowSaveCopy: saveCopy, ...(isChosen && { allowDownload: download }) }
}

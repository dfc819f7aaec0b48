/*
 * Turns the service's capabilities into what the picker may offer for a source: modes, first
 * selection, attachments and permissions. A flag counts just when it is exactly `true`, so
 * malformed capabilities narrow the offer instead of failing it.
 */
import { holdsFiles, type ShareMode, type ShareSource } from '../../../common/sharing/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import type { MessagesToForward, ShareSubject } from '../../base/index.ts'
import type { ShareOffer } from '../picker/picker-state.ts'

/**
 * The flag that each kind of source needs, besides `publication` and the expected schema version.
 */
const neededFlags = {
  library_objects: 'library_objects_snapshot',
  collaboration_messages: 'direct_forward',
  local_files: 'local_files_snapshot',
  agent_transcript: 'agent_text_snapshot',
} as const

/** `capabilities` as the service's bootstrap gave them. One that is missing never fails the dialog. */
export function shareOfferOf({ direct, answer }: ShareSubject, source: ShareSource, capabilities: unknown): ShareOffer {
  const flags = fieldsOf(capabilities)
  const has = (flag: string) => flags[flag] === true
  const hasFiles = holdsFiles(source)
  const isOn =
    flags.schema_version === 'vrd.sharing-capabilities/v1' && has(neededFlags[source.kind]) && has('publication')
  // The fallback for the first selection, used when the subject names neither messages nor an
  // answer.
  const onlyFile = source.singleFileAttachment ? source.candidates.map(({ id }) => id) : []
  return {
    unavailableReason: isOn ? undefined : '当前服务端尚未开启此分享能力，所选内容不会发送。',
    modes: direct ? modesOf(direct, has('direct_merged')) : ['merged'],
    initialSelectionIds: direct?.messageIds ?? answer?.itemIds.slice(0, 1) ?? onlyFile,
    attachmentAvailable: has('single_file_attachment'),
    permanentAvailable: has('permanent_shares'),
    permissionsAvailable: {
      download: hasFiles,
      saveCopy: hasFiles && has('save_copy'),
      forward: has('direct_forward'),
    },
  }
}

/**
 * The mode asked for comes first: 'individual' gives individual, then merged. A thread such as
 * `group_1` gets individual alone, whatever was asked.
 */
function modesOf({ threadId, mode }: MessagesToForward, canMerge: boolean): ShareMode[] {
  if (!canMerge || threadId.startsWith('group_')) return ['individual']
  return mode === 'merged' ? ['merged', 'individual'] : ['individual', 'merged']
}

import * as v from 'valibot'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { isServiceId, isShareId, type ShareDraft, type ShareRecipient } from '../../../common/sharing/index.ts'

const revised = { id: v.pipe(v.string(), v.nonEmpty()), revision: v.string() }
const sourceKind = v.picklist(['agent_transcript', 'collaboration_messages', 'library_objects', 'local_files'])

/** Enough to work with. Each further rule has a sentence of its own. */
const draftShape = v.object({
  id: v.custom(isShareId),
  source: v.object({ kind: sourceKind, ...revised }),
  title: v.string(),
  note: v.string(),
  selection: v.array(v.object({ ...revised, parts: v.array(v.object(revised)) })),
  recipients: v.array(v.object({})),
})

export const invalidDraft = () => invalidInput('无效的分享草稿。')

/** The draft itself and no parsed copy, since drafts are compared by their JSON text. */
export function asDraft(value: unknown): ShareDraft {
  if (!v.is(draftShape, value)) throw invalidDraft()
  return value as ShareDraft
}

export function requireSameDraft(
  stored: ShareDraft,
  given: ShareDraft,
  refusal = '此分享已提交，不能修改后重复发送。',
): void {
  if (JSON.stringify(stored) !== JSON.stringify(given)) throw new DesktopError('SHARE_CONFLICT', refusal)
}

export function isRecipient({ id, kind }: ShareRecipient): boolean {
  return kind === 'friend' ? isServiceId('friendship', id) : kind === 'group' && isServiceId('group', id)
}

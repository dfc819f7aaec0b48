/*
 * Chooses the one line of text that stands for a group's last message in the list.
 */
import type { ResearchGroup } from '../../../../common/collaboration/index.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import type { Translate } from '../../../i18n/index.ts'
import { stripStickerMarkers } from '../../history/quotes.ts'

const shareTypes = ['structured_share_card', 'project_share_card']

export function groupPreviewText(
  { last_message: last }: Pick<ResearchGroup, 'last_message'>,
  translate: Translate<'collaboration'>,
): string {
  const type = last?.message_type ?? ''
  // Puts the text on one line: each run of spaces and line breaks becomes a single space.
  const body = stripStickerMarkers(last?.body).replace(/\s+/g, ' ').trim()
  // Must come before the checks of the type, or a recalled picture would still be announced as a
  // picture.
  if (type === 'recalled' || fieldsOf(last).recalled === true) return '消息已撤回'
  if (type === 'image') return translate('composer.imagePreview')
  if (type === 'file') return `[文件] ${last?.body ?? ''}`
  // The outer trim removes the space after the prefix when the body is empty.
  if (shareTypes.includes(type)) return `${translate('group.researchResultPrefix')} ${body}`.trim()
  return body || translate('group.noMessages')
}

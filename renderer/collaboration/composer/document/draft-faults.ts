/*
 * Names the reasons for refusing a draft and turns them into text for the user; the thrown error
 * carries one of these strings as its message.
 */
import type { Translate } from '../../../i18n/index.ts'

/** The messages with which a draft is refused: a code, or a sentence for the user. */
export const draftFaults = {
  invalid: 'COLLABORATION_DRAFT_INVALID',
  nodeNotAllowed: 'COLLABORATION_DRAFT_NODE_NOT_ALLOWED',
  stickerInvalid: 'COLLABORATION_STICKER_INVALID',
  attachmentInvalid: 'COLLABORATION_DRAFT_IMAGE_INVALID',
  textTooLong: 'COLLABORATION_DRAFT_TEXT_TOO_LONG',
  fileTooLarge: 'COLLABORATION_COMPOSITION_FILE_TOO_LARGE',
  tooManyItems: '每条消息最多 6 个 VL 表情，附件合计最多 30 个。',
  tooManyParts: '消息部件过多，请减少表情或换行。',
}

/**
 * The two faults about too many items or parts are sentences already and pass through. A fault
 * without a text of its own, even an unknown one, gets the general sentence.
 */
export function draftFaultText(fault: string, translate: Translate<'collaboration'>): string {
  if (fault === draftFaults.textTooLong) return translate('composer.textTooLong')
  if (fault === draftFaults.fileTooLarge) return '图文合并发送时单个附件最多 20 MB；较大的文件可以单独发送。'
  if (fault === draftFaults.tooManyItems || fault === draftFaults.tooManyParts) return fault
  return translate('composer.invalidDraft')
}

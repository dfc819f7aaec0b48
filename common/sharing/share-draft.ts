/*
 * Turns what the user entered in the share dialog into a draft in normal form, or throws one
 * sentence that says why not. The checks run from identity to choice to wording and stop at the
 * first group with a problem. The result keeps ids and revisions but no content of the source, no
 * names of recipients and no limits. Allowed modes and the attachment delivery depend on the
 * source.
 */
import { isIntegerBetween } from '../../lib/pure/records.ts'
import {
  areDistinct,
  isSingleFileAttachment,
  type SelectionEntry,
  selectedCandidates,
  selectionProblems,
  selectWholeCandidate,
} from './selection.ts'
import { type ShareDuration, shareExpiresAt } from './share-expiry.ts'
import { maxShareTitleLength, type ShareLimits } from './share-limits.ts'
import type { ShareSource, ShareSourceKind } from './share-source.ts'

export interface ShareRecipient {
  id: string
  kind: 'friend' | 'group'
}

export interface SharePermissions {
  download: boolean
  saveCopy: boolean
  forward: boolean
}

export type ShareMode = 'merged' | 'individual'

/** The share that the user confirmed. Its id is the share's identity everywhere. */
export interface ShareDraft {
  id: string
  /** As decimal text. */
  accountRevision: string
  /**
   * The revision ties the draft to the state of the source that was confirmed.
   */
  source: Pick<ShareSource, 'kind' | 'id' | 'revision'>
  mode: ShareMode
  title: string
  note: string
  /** The one chosen file goes as an ordinary file message instead of a card. */
  delivery?: 'attachment'
  /**
   * Left out, it counts as 30 days in shareExpiresAt.
   */
  duration?: ShareDuration
  selection: SelectionEntry[]
  recipients: ShareRecipient[]
  permissions?: SharePermissions
}

/**
 * The full source and the limits are needed for the checks only. A recipient's name or reason for
 * being unavailable doesn't get into the draft.
 */
export interface ShareDraftInput extends Omit<ShareDraft, 'source' | 'selection' | 'recipients' | 'permissions'> {
  source: ShareSource
  selection: readonly SelectionEntry[]
  recipients: readonly (ShareRecipient & { name?: string; unavailable?: string })[]
  limits: ShareLimits
}

/**
 * The kind is part of the key, so a friend and a group with the same id are two recipients. JSON
 * keeps the two fields apart whatever characters the id holds.
 */
export const recipientKey = ({ kind, id }: ShareRecipient): string => JSON.stringify([kind, id])

export const allowsMode = (kind: ShareSourceKind, mode: ShareMode): boolean =>
  mode === 'merged' || (mode === 'individual' && kind === 'collaboration_messages')

/** Returns the draft in its normal form, or throws the sentence for the user. Permissions are added by the caller. */
export function checkShareDraft(input: ShareDraftInput): ShareDraft {
  const { id, accountRevision, source, mode, title, note, delivery, duration } = input
  // Called only because it throws for an unknown duration; the date is discarded, so any finite
  // start time would do.
  shareExpiresAt(duration, 0)
  // Each check runs only if the one before found nothing. A malformed source throws from within
  // the choice check instead of returning a sentence.
  const problem = findIdentityProblem(input) ?? findChoiceProblem(input) ?? findWordingProblem(input)
  if (problem) throw new Error(problem)
  // The selected candidates carry only their chosen parts, so taking each one whole yields exactly
  // the selection, now in the source's order and with the source's revisions.
  return {
    id,
    accountRevision,
    source: { kind: source.kind, id: source.id, revision: source.revision },
    mode,
    title: title.trim(),
    note,
    ...(delivery && { delivery }),
    ...(duration && { duration }),
    selection: selectedCandidates(source, input.selection).map(selectWholeCandidate),
    recipients: input.recipients.map(({ id, kind }) => ({ id, kind })),
  }
}

function findIdentityProblem({ id, accountRevision, source, limits }: ShareDraftInput): string | undefined {
  if (!id || !accountRevision || !source.id || !source.revision) return '草稿身份无效'
  // A limit of zero or a fraction is refused here, before the limits appear in ranges and
  // sentences below.
  if (!Object.values(limits).every(limit => isIntegerBetween(limit, 1))) return '分享限制无效'
  return undefined
}

function findChoiceProblem(input: ShareDraftInput): string | undefined {
  const { source, selection, recipients, mode, delivery, limits } = input
  // All problems of the selection are shown together, whereas the later checks give one sentence
  // at a time.
  const problems = selectionProblems(source, selection)
  if (problems.length > 0) return problems.join('；')
  // Counts the chosen candidates, not their parts: one message with three images is one item.
  if (!isIntegerBetween(selection.length, 1, limits.maxItems)) return `请选择 1–${limits.maxItems} 条内容`
  if (!isIntegerBetween(recipients.length, 1, limits.maxRecipients)) return `请选择 1–${limits.maxRecipients} 个接收方`
  if (!areDistinct(recipients.map(recipientKey)) || recipients.some(({ id, unavailable }) => !id || unavailable)) {
    return '接收方重复或已不可用'
  }
  if (!allowsMode(source.kind, mode)) return '此来源仅支持合并分享'
  // An attachment is a merged share of one file from a source that offers this. Without a delivery
  // the check is skipped.
  if (delivery && !(delivery === 'attachment' && mode === 'merged' && isSingleFileAttachment(source, selection))) {
    return '此来源不是独立单文件附件'
  }
  return undefined
}

function findWordingProblem({ title, note, limits }: ShareDraftInput): string | undefined {
  // A title of spaces is refused. The length is taken before trimming, so spaces around the title
  // count toward it.
  if (!title.trim() || title.length > maxShareTitleLength) return '标题须为 1–240 字'
  if (note.length > limits.maxNoteLength) return `留言最多 ${limits.maxNoteLength} 字`
  return undefined
}

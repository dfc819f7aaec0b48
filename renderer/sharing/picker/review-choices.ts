/*
 * Works out from the picker's state what may be shown, previewed and sent. reviewChoices derives
 * everything again at each call and leaves the state's own fields alone; the index of recipients
 * is what lasts between calls. Problems are gathered first, and the earliest one becomes the
 * obstacle. When there are none, blockingReason looks for a reason in the inputs. An obstacle
 * shuts off sending and serves as the notice unless the state has a message.
 */
import {
  isSingleFileAttachment,
  orderedCandidates,
  recipientKey,
  type SelectionEntry,
  type ShareCandidate,
  selectedCandidates,
  selectionProblems,
  shareLimits,
} from '../../../common/sharing/index.ts'
import type { PickerState } from './picker-state.ts'
import type { NamedRecipient } from './recipients.ts'

export type Review = ReturnType<typeof reviewChoices>

export const isSelectable = ({ unavailable, parts }: ShareCandidate): boolean => !unavailable && parts.length > 0

export const findEntry = (selection: readonly SelectionEntry[], { id }: { id: string }) =>
  selection.find(entry => entry.id === id)

/**
 * Compares counts, not the parts themselves, so an entry must name no part twice and none from
 * elsewhere. Without an entry, undefined equals no count and the answer is false.
 */
export const isChosenWhole = (selection: readonly SelectionEntry[], candidate: ShareCandidate): boolean =>
  findEntry(selection, candidate)?.parts.length === candidate.parts.length

/**
 * Keyed by the array itself: a new array gets a new index, while a list changed in place would
 * still be searched through its old one.
 */
const indexes = new WeakMap<readonly NamedRecipient[], Map<string, NamedRecipient>>()

/** There may be thousands, and every keystroke in the note asks for the chosen ones. */
export function findRecipient(recipients: readonly NamedRecipient[], key: string): NamedRecipient | undefined {
  const index = indexes.get(recipients) ?? new Map(recipients.map(recipient => [recipientKey(recipient), recipient]))
  indexes.set(recipients, index)
  return index.get(key)
}

/** All that follows from the choices made so far. */
export function reviewChoices(state: PickerState) {
  const { inputs, selection, recipientKeys, title, note } = state
  const { source, limits = shareLimits } = inputs
  const candidates = orderedCandidates(source)
  const listed = state.unavailableRemoved ? candidates.filter(({ unavailable }) => !unavailable) : candidates
  const selectable = listed.filter(isSelectable)
  const unavailableCount = listed.filter(({ unavailable }) => unavailable).length
  const chosen = selectedCandidates(source, selection)
  // A key without a recipient drops out here; the shorter list is what raises the problem below.
  const recipients = recipientKeys.flatMap(key => findRecipient(inputs.recipients, key) ?? [])
  const isAttachment = isSingleFileAttachment(source, selection)
  const isMessageFile = source.kind === 'collaboration_messages' && isOneFile(chosen)
  const mode = isMessageFile ? 'individual' : state.mode

  const problems = selectionProblems(source, selection)
  if (unavailableCount > 0) problems.push('请先明确移除不可分享项')
  if (source.revision !== state.seenRevision) problems.push('来源已更新，请关闭并重新选择')
  if (recipients.length < recipientKeys.length) problems.push('所选接收方已不可用，请移除后重新选择')
  const obstacle = problems[0] ?? blockingReason(state, isAttachment)
  // The title counts even where the options hide its field, so the state must hold one for a
  // single file too.
  const isComplete =
    isOneTo(selection.length, limits.maxItems) &&
    isOneTo(recipientKeys.length, limits.maxRecipients) &&
    title.trim() !== '' &&
    note.length <= limits.maxNoteLength

  return {
    limits,
    listed,
    selectable,
    unavailableCount,
    chosen,
    recipients,
    isAttachment,
    isMessageFile,
    mode,
    allChosen: selectable.length > 0 && selectable.every(candidate => isChosenWhole(selection, candidate)),
    /** Only a card expires; files and messages arrive as ordinary ones. */
    expires: mode === 'merged' && !isAttachment,
    canPreview: selection.length > 0 && problems.length === 0,
    canSend: isComplete && !obstacle && state.phase === 'choosing',
    notice: state.message || obstacle,
  }
}

const isOneTo = (count: number, most: number) => count >= 1 && count <= most

/**
 * Counts parts over all chosen candidates: two messages with one image each make 2 and fail. The
 * length test is needed because every also holds for an empty list.
 */
function isOneFile(chosen: readonly ShareCandidate[]): boolean {
  const parts = chosen.flatMap(candidate => candidate.parts)
  return parts.length === 1 && parts.every(({ kind }) => kind === 'file' || kind === 'image')
}

function blockingReason({ inputs }: PickerState, isAttachment: boolean): string | undefined {
  if (inputs.unavailableReason) return inputs.unavailableReason
  // Blocks at an explicit false; undefined lets the attachment through.
  if (isAttachment && inputs.attachmentAvailable === false) return '当前服务端尚未开启附件发送'
  return inputs.onEnqueue || inputs.onSubmit ? undefined : '当前服务端尚未提供此分享能力'
}

/*
 * Holds everything chosen in the share dialog and hands it over as a draft at most once. The
 * toggle methods work out a new selection and pass it to select, which enforces the item limit;
 * select and the option setters go through edit, which ignores changes once submitting has begun.
 * What follows from the state, such as limits and whether sending is possible, is asked of
 * reviewChoices each time and not stored. After submit the phase moves from choosing to
 * submitting, and then the dialog closes or the phase becomes unconfirmed.
 */
import {
  checkShareDraft,
  isShareReceiptConfirmed,
  type SelectionEntry,
  type ShareCandidate,
  type ShareDraft,
  selectCandidateParts,
  selectWholeCandidate,
} from '../../../common/sharing/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { Store } from '../../base/index.ts'
import type { PickerState, ShareOptions, SharePickerProps } from './picker-state.ts'
import { findEntry, findRecipient, isChosenWhole, isSelectable, reviewChoices } from './review-choices.ts'

/** The choices of one share, and their one submission. */
export class PickerStore extends Store<PickerState> {
  /**
   * Fixed for the life of the store, so that the answer to a submission can be matched with its
   * draft.
   */
  private readonly draftId = newId()
  /** The candidate that a tick with Shift reaches back to. */
  private anchorId: string | undefined

  constructor(inputs: SharePickerProps) {
    const { source, initialSelectionIds = [] } = inputs
    // Preselected ids that are unknown or not selectable are dropped silently.
    const preselected = source.candidates.filter(each => initialSelectionIds.includes(each.id) && isSelectable(each))
    super({
      inputs,
      seenRevision: source.revision,
      selection: preselected.map(selectWholeCandidate),
      recipientKeys: [],
      title: source.title,
      note: '',
      mode: inputs.modes[0] ?? 'merged',
      duration: '30d',
      permissions: inputs.permissionsAvailable,
      unavailableRemoved: false,
      phase: 'choosing',
      message: '',
    })
  }

  /**
   * Bypasses edit, so new inputs arrive in every phase. seenRevision is left alone; that is how a
   * source that has changed since opening can be noticed.
   */
  follow(inputs: SharePickerProps): void {
    this.set({ inputs })
  }

  setOptions(options: Partial<ShareOptions>): void {
    this.edit(options)
  }

  removeUnavailable(): void {
    this.edit({ unavailableRemoved: true })
  }

  toggleCandidate(candidate: ShareCandidate, { range = false } = {}): void {
    if (candidate.unavailable) return
    const { listed } = reviewChoices(this.state)
    const at = listed.findIndex(({ id }) => id === candidate.id)
    // Without Shift, or when the anchor is no longer listed, this is -1 and only the clicked
    // candidate is toggled.
    const anchor = range ? listed.findIndex(({ id }) => id === this.anchorId) : -1
    // The anchor may lie on either side. With the anchor at 4 and the click at 1 this is slice(1,
    // 5), both ends included.
    const run = anchor < 0 ? [candidate] : listed.slice(Math.min(anchor, at), Math.max(anchor, at) + 1)
    // The clicked candidate decides for the whole run: if it was chosen whole, all are dropped,
    // otherwise all are taken. A run that does not fit leaves the anchor where it was.
    if (this.chooseWhole(run, !isChosenWhole(this.state.selection, candidate))) this.anchorId = candidate.id
  }

  togglePart(candidate: ShareCandidate, partId: string): void {
    const held = findEntry(this.state.selection, candidate)?.parts.map(({ id }) => id) ?? []
    const partIds = held.includes(partId) ? held.filter(id => id !== partId) : [...held, partId]
    const others = this.selectionWithout([candidate])
    // An entry without parts must not stay in the selection, so unticking the last part removes
    // it.
    this.select(partIds.length === 0 ? others : [...others, selectCandidateParts(candidate, partIds)])
  }

  removeCandidate(candidate: ShareCandidate): void {
    this.select(this.selectionWithout([candidate]))
  }

  toggleAll(): void {
    const { allChosen, selectable } = reviewChoices(this.state)
    // After a change to everything, no single row is left to reach back to.
    if (this.select(allChosen ? [] : selectable.map(selectWholeCandidate))) this.anchorId = undefined
  }

  togglePaths(paths: readonly string[], choose: boolean): void {
    const { candidates } = this.state.inputs.source
    this.chooseWhole(
      candidates.filter(({ relativePath }) => relativePath !== undefined && paths.includes(relativePath)),
      choose,
    )
  }

  /** A recipient who has vanished from the list can still be taken out. */
  readonly toggleRecipient = (key: string): void => {
    const { recipientKeys, inputs } = this.state
    // Room matters only for adding, so a recipient can be taken out even when the list is full.
    const hasRoom = recipientKeys.length < reviewChoices(this.state).limits.maxRecipients
    if (recipientKeys.includes(key)) this.edit({ recipientKeys: recipientKeys.filter(other => other !== key) })
    else if (hasRoom && findRecipient(inputs.recipients, key)) this.edit({ recipientKeys: [...recipientKeys, key] })
  }

  async submit(): Promise<void> {
    if (!reviewChoices(this.state).canSend) return
    let draft: ShareDraft
    try {
      // A draft that fails the check leaves the phase at choosing, so the user can correct it and
      // try again.
      draft = draftOf(this.draftId, this.state)
    } catch (failure) {
      return this.set({ message: failureText(failure, '无法准备分享') })
    }
    // Must come before the await: it blocks a second submit and freezes the choices while the
    // draft is under way.
    this.set({ phase: 'submitting', message: '' })
    // Whatever went wrong, the draft may have been stored: the user must look before sending it again.
    const isConfirmed = await this.handOver(draft).catch(() => false)
    if (isConfirmed && !this.ended) return this.state.inputs.onClose()
    this.set({ phase: 'unconfirmed', message: '提交未确认，请查看分享记录。当前草稿已保留，不会自动重发。' })
  }

  private async handOver(draft: ShareDraft): Promise<boolean> {
    const { onEnqueue, onSubmit } = this.state.inputs
    // An answer with another id does not confirm this draft.
    if (onEnqueue) return (await onEnqueue(draft)).id === draft.id
    return isShareReceiptConfirmed(draft, await onSubmit?.(draft, this.signal))
  }

  private chooseWhole(candidates: readonly ShareCandidate[], choose: boolean): boolean {
    const affected = candidates.filter(isSelectable)
    // The affected entries are taken out first and then added whole, so a partly chosen candidate
    // is completed and none appears twice.
    return this.select([...this.selectionWithout(affected), ...(choose ? affected.map(selectWholeCandidate) : [])])
  }

  private selectionWithout(candidates: readonly ShareCandidate[]): SelectionEntry[] {
    return this.state.selection.filter(entry => !candidates.some(({ id }) => id === entry.id))
  }

  /** Returns whether it fits. */
  private select(selection: SelectionEntry[]): boolean {
    const { maxItems } = reviewChoices(this.state).limits
    const fits = selection.length <= maxItems
    // A selection that is too large is rejected as a whole: the old one stays and only the message
    // changes.
    this.edit(fits ? { selection, message: '' } : { message: `最多选择 ${maxItems} 条内容` })
    return fits
  }

  private edit(patch: Partial<PickerState>): void {
    // Once submitting has begun, the state must keep matching the draft that was handed over. The
    // submission itself calls set directly to change the phase.
    if (this.state.phase === 'choosing') this.set(patch)
  }
}

function draftOf(id: string, state: PickerState): ShareDraft {
  const { inputs, selection, title, note, duration, permissions } = state
  const { accountRevision, source } = inputs
  // These are taken from the review and not from the raw state, since the mode chosen by the user
  // may not be the one that applies.
  const { recipients, mode, limits, expires, isAttachment } = reviewChoices(state)
  const draft = checkShareDraft({
    id,
    accountRevision,
    source,
    selection,
    recipients,
    mode,
    title,
    note,
    limits,
    duration: expires ? duration : undefined,
    delivery: isAttachment ? 'attachment' : undefined,
  })
  // Permissions are added after checkShareDraft has run, so it does not see them.
  return permissions ? { ...draft, permissions } : draft
}

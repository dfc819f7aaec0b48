/*
 * Keeps the unsent message of a conversation and carries it from editing to sending.
 * `attachEditor` starts the restoration; edits then arrive through `noteEdit` and files through
 * `addFiles`, and `send` compiles both into units for the `BatchRunner`, while the `DraftKeeper`
 * writes the record. `phase` guards all this: new work is accepted and a record is supplied only
 * in `ready`. Several methods wait for the disk, so they check after waiting whether the store has
 * ended or the draft was discarded.
 */
import { newId } from '../../../lib/pure/clock.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { Store } from '../../base/index.ts'
import type { Translate } from '../../i18n/index.ts'
import { type ReplyDraft, withdrawnReply } from '../history/quotes.ts'
import { admitFile } from './attachments/admit-file.ts'
import {
  copyOf,
  type DraftAttachment,
  newAttachment,
  nodeFor,
  referencedAttachments,
  releasePreviews,
} from './attachments/draft-attachment.ts'
import type { CollaborationComposerHandle, CollaborationComposerProps } from './composer-contract.ts'
import { compileComposerDraft } from './document/compile-draft.ts'
import {
  type ComposerNode,
  emptyComposerDocument,
  isComposerDocumentEmpty,
  maxTextLength,
  textLengthOf,
  withTextAppended,
} from './document/composer-document.ts'
import { draftFaults, draftFaultText } from './document/draft-faults.ts'
import { DraftKeeper } from './drafts/draft-keeper.ts'
import type { ComposerDraftRecord } from './drafts/stored-draft.ts'
import { BatchRunner } from './sending/batch-runner.ts'
import { type ComposerBatch, immediateStickerUnit, partsOfBatch, restoredBatch } from './sending/composer-batch.ts'
import { partsOf, type SendUnit } from './sending/send-unit.ts'

/** What the store needs of the rich-text editor. */
export interface ComposerEditor {
  /**
   * During an unfinished input-method composition, sending and inserting an emoji are refused.
   */
  isComposing(): boolean
  focus(): void
  /** A new beginning: it reports no change and leaves nothing to undo. */
  show(document: ComposerNode): void
  /** An edit like the user's, which leaves the cursor at the end. */
  replace(document: ComposerNode): boolean
  /**
   * Must lead back to `noteEdit`, which updates `hasContent` and schedules the save.
   */
  insert(nodes: ComposerNode[]): void
}

export type ComposerHost = CollaborationComposerProps & { translate: Translate<'collaboration'> }

interface ComposerState {
  phase: 'restoring' | 'unrestorable' | 'ready'
  /**
   * Unset until the draft storage has been opened. Nothing can be sent without it, since it goes
   * into each unit as `accountRevision`.
   */
  revision?: number
  /** Files are being checked and staged. */
  preparing: boolean
  /**
   * Tells of the document only: a quote alone can't be sent.
   */
  hasContent: boolean
  pickerOpen: boolean
  reply: ReplyDraft | null
  batch: ComposerBatch | null
}

/** One conversation's input. The document lies beside the state, so that typing redraws nothing. */
export class ComposerStore extends Store<ComposerState> implements CollaborationComposerHandle {
  private editor?: ComposerEditor
  private document = emptyComposerDocument
  /**
   * Can hold more than the document refers to. Its entries own their preview URLs, so whoever
   * drops one must release the URL or pass it on.
   */
  private attachments = new Map<string, DraftAttachment>()
  private preparation?: AbortController
  private readonly draft: DraftKeeper
  readonly batches: BatchRunner

  /** `host` returns the properties as they are now. */
  constructor(private readonly host: () => ComposerHost) {
    const { draftKey, legacyDraftKey } = host()
    // Without a key there is nothing to read, and the user can type at once. `restore` then only
    // fetches the revision.
    const phase = draftKey ? 'restoring' : 'ready'
    super({ phase, preparing: false, hasContent: false, pickerOpen: false, reply: null, batch: null })
    this.draft = new DraftKeeper({
      draftKey,
      legacyDraftKey,
      // A save during the restoration would otherwise replace the stored draft with an empty
      // document.
      record: () => (this.state.phase === 'ready' ? this.record() : undefined),
      onError: message => this.report(message),
    })
    this.batches = new BatchRunner({
      onChange: batch => this.set({ batch }),
      save: () => this.saveDraft(),
      onComplete: () => host().onBatchComplete?.(),
      onError: message => this.report(message),
      failureText: () => host().translate('composer.sendFailed'),
    })
  }

  protected override onStart(): void {
    this.endWithView(this.draft.start(), () => {
      this.batches.close()
      releasePreviews(this.attachments.values())
    })
  }

  attachEditor(editor: ComposerEditor): Promise<void> {
    this.editor = editor
    return this.restore()
  }

  /** After a failure nothing is written, so the stored draft survives until the user gives it up. */
  async restore(): Promise<void> {
    if (this.state.phase === 'unrestorable') this.set({ phase: 'restoring' })
    let record: Partial<ComposerDraftRecord> = {}
    try {
      const revision = await this.draft.open()
      // Set before the reading, which may fail: `discardDraft` leaves `unrestorable` only if the
      // revision is known.
      this.set({ revision })
      if (this.state.phase === 'ready') return
      record = await this.draft.read()
      // Leads to the catch block if the store ended meanwhile, where the previews of the record
      // just read are released.
      this.signal.throwIfAborted()
      this.show(record.document ?? emptyComposerDocument, record.images ?? [])
      if (record.batch) this.batches.hold(restoredBatch(record.batch, revision, this.host().onSendUnit))
      // A quote chosen during the restoration wins over the stored one.
      this.set({ phase: 'ready', reply: this.state.reply ?? record.reply ?? null })
      this.batches.resume()
    } catch (error) {
      this.set({ phase: 'unrestorable' })
      this.report(`无法恢复草稿：${messageOf(error)}`)
      releasePreviews([...(record.images ?? []), ...partsOfBatch(record.batch)])
    }
  }

  attachment(clientId: string): DraftAttachment | undefined {
    return this.attachments.get(clientId)
  }

  noteEdit(document: ComposerNode): void {
    this.document = document
    this.set({ hasContent: !isComposerDocumentEmpty(document) })
    this.draft.schedule()
  }

  async addFiles(files: File[]): Promise<void> {
    if (!this.isIdle() || files.length === 0) return
    this.preparation = new AbortController()
    // Aborted by the end of the store as well as by `discardDraft`.
    const signal = AbortSignal.any([this.signal, this.preparation.signal])
    const added: DraftAttachment[] = []
    this.set({ preparing: true })
    // One after another, because the limit for pictures depends on how many before this one were
    // accepted. A refused file doesn't stop the rest.
    for (const file of files) {
      try {
        added.push(await this.prepare(file, added, signal))
      } catch (error) {
        if (signal.aborted) break
        this.report(messageOf(error))
      }
    }
    if (signal.aborted) releasePreviews(added)
    else if (added.length > 0) {
      // Entered before the nodes are inserted, since drawing and saving look them up by
      // `clientId`.
      for (const attachment of added) this.attachments.set(attachment.clientId, attachment)
      this.editor?.insert(added.map(nodeFor))
    }
    this.draft.endStaging()
    // Reached after a refusal or an abort, too, as the loop catches what `prepare` throws. If
    // `preparing` stayed true, no new work would be accepted.
    this.set({ preparing: false })
  }

  send(): void {
    const { revision, hasContent } = this.state
    if (!this.canSend() || revision === undefined || !hasContent) return
    const { onSendUnit, translate } = this.host()
    const batchId = newId()
    let units: SendUnit[]
    try {
      // Comes before any change, so a fault leaves the draft as it was.
      units = this.compile(batchId, revision)
    } catch (error) {
      this.report(draftFaultText(messageOf(error), translate))
      return
    }
    if (units.length === 0) return
    // The units carry these files now. Without this step `clear` would revoke preview URLs that
    // the batch still holds; what remains in the map is what the document no longer refers to.
    for (const clientId of this.referenced().keys()) this.attachments.delete(clientId)
    this.clear()
    this.set({ pickerOpen: false })
    // The document is empty by now, so the record saved with the batch doesn't hold the same
    // message again as a draft.
    this.batches.start({ batchId, units, nextIndex: 0, error: '', send: onSendUnit })
  }

  /** A message of its own: the document and the quote stay. */
  sendSticker(stickerId: string): void {
    const { revision } = this.state
    if (!this.canSend() || revision === undefined) return
    const batchId = newId()
    try {
      const units = [immediateStickerUnit(stickerId, batchId, revision)]
      const send = this.host().onSendUnit
      this.batches.start({ batchId, immediateSticker: true, units, nextIndex: 0, error: '', send })
    } catch (error) {
      this.report(messageOf(error))
    }
  }

  insertEmoji(emoji: string): void {
    // Less strict than `canSend`: like typing, this is possible while a batch is held.
    const canType = this.state.phase === 'ready' && !this.host().disabled && !this.editor?.isComposing()
    if (canType) this.editor?.insert([{ type: 'text', text: emoji }])
    this.showPicker(false)
  }

  showPicker(pickerOpen: boolean): void {
    this.set({ pickerOpen })
  }

  hasDraft(): boolean {
    return this.state.batch !== null || this.state.hasContent
  }

  /** Also the way out of a draft that can't be restored. */
  discardDraft(): Promise<void> {
    // Makes a running `addFiles` drop what it has prepared, instead of inserting it into the
    // emptied document.
    this.preparation?.abort()
    this.batches.discard()
    this.clear()
    // Before the save, because `record` is supplied only in `ready`.
    if (this.state.phase === 'unrestorable' && this.state.revision !== undefined) this.set({ phase: 'ready' })
    return this.saveDraft()
  }

  saveDraft(): Promise<void> {
    return this.draft.flush()
  }

  async pauseAndSave(): Promise<void> {
    // First, so that the saved batch already counts the unit that was just finished.
    await this.batches.pause()
    await this.saveDraft()
  }

  focus(): void {
    this.editor?.focus()
  }

  setReply(reply: ReplyDraft | null = null): void {
    this.set({ reply })
    // The failure is shown already.
    this.saveDraft().catch(() => {})
    this.focus()
  }

  /** The quoted message was recalled. Its text must not stay in the stored draft either. */
  withdrawReply(): void {
    const { reply } = this.state
    if (!reply) return
    this.set({ reply: withdrawnReply(reply) })
    // The failure is shown already.
    this.saveDraft().catch(() => {})
  }

  restoreText(text: string): boolean {
    // The limit applies to the old and the new text together, so a text that fits alone can be
    // refused.
    const document = withTextAppended(this.document, text)
    if (!this.editor || !this.isIdle()) this.report('输入框暂不可用，请稍后重新编辑。')
    else if (textLengthOf(document) > maxTextLength) this.reportTooLong()
    else return this.editor.replace(document)
    return false
  }

  reportTooLong(): void {
    this.report(this.host().translate('composer.textTooLong'))
  }

  private async prepare(file: File, added: DraftAttachment[], signal: AbortSignal): Promise<DraftAttachment> {
    // The files accepted in this call aren't in the document yet, so they are counted separately.
    // With 31 pictures chosen at once, the last one finds 30.
    const imageCount = [...this.referenced().values(), ...added].filter(({ kind }) => kind !== 'file').length
    const kind = await admitFile(file, { ...this.host(), imageCount })
    signal.throwIfAborted()
    const copy = await copyOf(file)
    signal.throwIfAborted()
    await this.draft.stage(copy)
    signal.throwIfAborted()
    // Last, because it creates a preview URL that nobody would release if a later step threw.
    return newAttachment(copy, kind)
  }

  private compile(batchId: string, accountRevision: number): SendUnit[] {
    const units = compileComposerDraft(this.document, this.referenced(), batchId)
    const hasFile = units.flatMap(partsOf).some(({ kind }) => kind === 'file')
    if (hasFile && !this.host().allowOrdinaryFiles) throw new Error(draftFaults.invalid)
    const replyTo = this.state.reply?.messageId
    // Only the first unit carries the quote: of three units, the one at index 0 gets `replyTo`.
    // Without a quote the spread adds nothing.
    return units.map((unit, index) => ({ ...unit, accountRevision, ...(index === 0 && replyTo && { replyTo }) }))
  }

  private clear(): void {
    // Before `show`, which replaces the map without releasing anything.
    releasePreviews(this.attachments.values())
    this.show(emptyComposerDocument, [])
    this.set({ reply: null })
  }

  private show(document: ComposerNode, attachments: DraftAttachment[]): void {
    // First, because the editor asks for them as it draws.
    this.attachments = new Map(attachments.map(attachment => [attachment.clientId, attachment]))
    this.editor?.show(document)
    this.document = document
    // The editor reports no change for `show`, so `noteEdit` isn't called and the flag is set
    // here.
    this.set({ hasContent: !isComposerDocumentEmpty(document) })
  }

  private record(): ComposerDraftRecord {
    const { reply, batch } = this.state
    return { reply, document: this.document, images: [...this.referenced().values()], batch }
  }

  private referenced() {
    return referencedAttachments(this.document, this.attachments)
  }

  private isIdle(): boolean {
    return !this.ended && !this.host().disabled && acceptsNewWork(this.state)
  }

  private canSend(): boolean {
    // Compared with `false`, so that a missing editor refuses, too.
    return this.isIdle() && this.editor?.isComposing() === false
  }

  private report(message: string): void {
    // Work that outlasts the store fails silently, as its conversation is no longer open.
    if (!this.ended) this.host().onError(message)
  }
}

export function acceptsNewWork({ phase, preparing, batch }: ComposerState): boolean {
  // A failed batch counts as well: it blocks new messages until it is retried or discarded.
  return phase === 'ready' && !preparing && !batch
}

/*
 * Keeps the report on one answer, from reading its stored draft to receiving the ticket number.
 * Edits go through updateDraft, which changes the state, saves the draft and starts whatever
 * uploads are due. A finished upload comes back the same way and so starts the next one.
 * Submitting stores an operation with its own id before sending it, so an interrupted or unclear
 * submission can be looked up later and, if need be, sent again under that id. Failures end up in
 * the state's error or in that of a picture.
 */
import type { DraftFile } from '../../../../common/drafts/index.ts'
import { hasCode } from '../../../../common/errors/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import { askDesktop, askDesktopOrThrow, Store, valueOrThrow } from '../../../base/index.ts'
import {
  type AnswerFeedbackDraft,
  emptyFeedbackDraft,
  type FeedbackImage,
  type FeedbackOperation,
  maxImages,
  operationOf,
} from './feedback-draft.ts'
import { makeFeedbackThumbnail, uploadFeedbackAttachment } from './feedback-images.ts'

const maxUploads = 2

export interface FeedbackDependencies {
  sourceKey: string
  revision: number
  onClose: () => void
  onSubmitted: (ticketNo: string) => void
}

interface FeedbackState {
  draft: AnswerFeedbackDraft
  /** Until then nothing is written, so a stored draft that couldn't be read is never lost. */
  loaded: boolean
  submitting: boolean
  /** The picture that is shown in full. */
  preview?: File
  error: string
}

/**
 * An unconfirmed operation locks the draft too, so what the user sees stays the report that may
 * already have been received.
 */
export const isLocked = ({ loaded, submitting, draft }: FeedbackState): boolean =>
  !loaded || submitting || draft.operation !== undefined

/** The report on one answer. All of it is in the stored draft, the submission too before it is sent. */
export class FeedbackStore extends Store<FeedbackState> {
  private readonly draftName: { key: string; revision: number }
  /**
   * Held outside the state and so not stored. An upload cut off by closing leaves its picture
   * without attachment or error, and the next start takes it up again.
   */
  private readonly uploading = new Set<string>()
  /**
   * Keeps two calls of addImages from overlapping, as both would count the same free room.
   */
  private isAdding = false

  constructor(private readonly dependencies: FeedbackDependencies) {
    super({ draft: emptyFeedbackDraft, loaded: false, submitting: false, error: '' })
    this.draftName = { key: `answer-feedback-${dependencies.sourceKey}`, revision: dependencies.revision }
  }

  protected override onStart(): void {
    void this.attempt(async () => {
      const stored = await askDesktopOrThrow(() => window.desktop.businessDraft({ kind: 'read', ...this.draftName }))
      this.set({ draft: (stored as AnswerFeedbackDraft | null) ?? emptyFeedbackDraft, loaded: true })
      // Pictures that were still waiting when the draft was last saved continue here.
      this.startUploads()
    })
  }

  updateDraft(patch: Partial<AnswerFeedbackDraft>): void {
    // An upload that was called off still reports back, and this keeps its error out of the stored
    // draft.
    if (this.ended) return
    this.set({ draft: { ...this.state.draft, ...patch } })
    // The state changes at once and the write follows. A failed write is shown, but the edit stays
    // in the state and the next write includes it.
    this.write(this.state.draft).catch(failure => this.set({ error: `草稿保存失败：${messageOf(failure)}` }))
    this.startUploads()
  }

  async addImages(files: readonly File[]): Promise<void> {
    if (this.isAdding || isLocked(this.state)) return
    this.isAdding = true
    await this.attempt(async () => {
      // With four pictures in the draft the room is two, so of five chosen files the first two are
      // added and the message says two. With no room, nothing is added.
      const room = maxImages - this.state.draft.images.length
      if (files.length > room) this.set({ error: `最多上传 6 张图片，本次可再添加 ${room} 张。` })
      // One file at a time, so that each is appended to the list the one before it left. The first
      // file that fails ends the loop, and those already added stay.
      for (const file of files.slice(0, room)) await this.addImage(file)
    })
    this.isAdding = false
  }

  changeImage(id: string, patch: Partial<FeedbackImage>): void {
    this.updateDraft({ images: this.state.draft.images.map(each => (each.id === id ? { ...each, ...patch } : each)) })
  }

  removeImage(id: string): void {
    this.updateDraft({ images: this.state.draft.images.filter(image => image.id !== id) })
  }

  showImage(image: FeedbackImage | undefined): Promise<void> {
    // For undefined nothing is read and the preview is simply cleared, which closes it.
    return this.attempt(async () => this.set({ preview: image && (await this.readFile(image)) }))
  }

  /**
   * The order matters. An operation left from before is looked up first, and only if that yields
   * no ticket is it sent, with its old id. Without one, begin makes a new operation. The draft is
   * cleared only once there is a ticket number, so a failure at any earlier step leaves it for
   * another attempt.
   */
  async submit(): Promise<void> {
    if (this.state.submitting || !this.state.loaded) return
    this.set({ submitting: true })
    await this.attempt(async () => {
      const { operation } = this.state.draft
      const ticketNo =
        (operation && (await this.findTicket(operation))) || (await this.send(operation ?? (await this.begin())))
      await askDesktopOrThrow(() => window.desktop.businessDraft({ kind: 'clear', ...this.draftName }))
      // If the store has ended meanwhile, the ticket still counts and the draft is cleared, but
      // nobody is called back.
      if (!this.ended) this.dependencies.onSubmitted(ticketNo)
    })
    // Reached after a failure too, because attempt catches it.
    this.set({ submitting: false })
  }

  async requestClose(): Promise<void> {
    if (this.state.submitting) return
    await this.attempt(async () => {
      // A failed write throws here, so the dialog stays open and shows why.
      if (this.state.loaded) await this.write(this.state.draft)
      // A submission that began meanwhile has to tell its outcome.
      if (!this.ended && !this.state.submitting) this.dependencies.onClose()
    })
  }

  private async begin(): Promise<FeedbackOperation> {
    const operation = operationOf(this.state.draft, newId(), Date.now())
    const draft = { ...this.state.draft, operation }
    // Written before the state changes and before anything is sent. If the write fails there is no
    // operation and the draft stays editable. If the app quits after sending, the stored id is how
    // the outcome can still be found.
    await this.write(draft)
    this.set({ draft })
    return operation
  }

  private async findTicket({ id: operationId }: FeedbackOperation): Promise<string | null | undefined> {
    const { revision } = this.dependencies
    const result = await askDesktop(() => window.desktop.answerFeedback({ kind: 'operation', operationId, revision }))
    // Undefined tells submit to send the operation again, and a result without a receipt does the
    // same. Any other failure throws, so nothing is sent while the earlier outcome is unknown.
    return hasCode(result, 'OPERATION_NOT_FOUND') ? undefined : valueOrThrow(result).receipt?.ticket_no
  }

  private async send({ id: operationId, ...report }: FeedbackOperation): Promise<string> {
    const { sourceKey, revision } = this.dependencies
    const result = await askDesktop(() =>
      window.desktop.answerFeedback({ kind: 'submit', sourceKey, operationId, revision, ...report }),
    )
    // Only these say that no ticket was made. After any other failure one may exist.
    if (hasCode(result, 'ATTACHMENT_UNAVAILABLE', 'ANSWER_FEEDBACK_DISABLED', 'INVALID_INPUT')) {
      // Unlocks the draft for changes, and the next attempt makes a new operation with a new id.
      // The refusal itself is still thrown by valueOrThrow below.
      this.updateDraft({ operation: undefined })
    }
    const ticketNo = valueOrThrow(result).receipt?.ticket_no
    if (!ticketNo) throw new Error('提交结果尚未确认，请重试确认。')
    return ticketNo
  }

  private async addImage(file: File): Promise<void> {
    const { name, type } = file
    // Runs before the bytes are read, so a file that is refused is never staged.
    const thumbnail = await makeFeedbackThumbnail(file)
    const value: DraftFile = { name, type, bytes: new Uint8Array(await file.arrayBuffer()) }
    // Reading may outlast the dialog. This stops the work before a file is staged for a store that
    // has ended.
    this.signal.throwIfAborted()
    const fileRef = await askDesktopOrThrow(() =>
      window.desktop.businessDraft({ kind: 'stage-file', ...this.draftName, value }),
    )
    // A submission that began meanwhile has stored its operation, which this write would undo.
    if (isLocked(this.state)) return
    this.updateDraft({ images: [...this.state.draft.images, { id: newId(), name, type, fileRef, thumbnail }] })
  }

  private startUploads(): void {
    const { images, operation } = this.state.draft
    if (operation || this.ended) return
    // A picture with an error waits for the user's retry. Otherwise a lasting failure would be
    // tried again at every edit.
    const waiting = images.filter(({ id, attachmentId, error }) => !attachmentId && !error && !this.uploading.has(id))
    // Of four waiting pictures the first two start, and each place that is freed later takes one
    // more. uploadImage enters the id before its first await, so the next call already counts it.
    for (const image of waiting.slice(0, maxUploads - this.uploading.size)) void this.uploadImage(image)
  }

  private async uploadImage(image: FeedbackImage): Promise<void> {
    const options = { revision: this.dependencies.revision, signal: this.signal }
    this.uploading.add(image.id)
    const outcome = await this.readFile(image)
      .then(file => uploadFeedbackAttachment(image.id, file, options))
      .catch(failure => ({ error: messageOf(failure) }))
    // The place must be free before changeImage runs, since that leads back to startUploads. In
    // the other order the next picture would not start.
    this.uploading.delete(image.id)
    // A picture removed during its upload has nothing to record, but its place still goes to the
    // next one.
    if (this.state.draft.images.some(({ id }) => id === image.id)) this.changeImage(image.id, outcome)
    else this.startUploads()
  }

  private async readFile({ fileRef: value }: FeedbackImage): Promise<File> {
    const { bytes, name, type } = await askDesktopOrThrow(() =>
      window.desktop.businessDraft({ kind: 'read-file', ...this.draftName, value }),
    )
    return new File([new Uint8Array(bytes)], name, { type })
  }

  private write(value: AnswerFeedbackDraft): Promise<unknown> {
    return askDesktopOrThrow(() => window.desktop.businessDraft({ kind: 'write', ...this.draftName, value }))
  }

  /**
   * Clears the last error, runs the work and turns a rejection into the new error. The promise it
   * returns doesn't reject for a failure of the work, so callers can go on to reset their flags.
   */
  private async attempt(work: () => Promise<void>): Promise<void> {
    this.set({ error: '' })
    await work().catch(failure => this.set({ error: messageOf(failure) }))
  }
}

/*
 * Turns runtime items into the display items of the timeline. Both routes go through `project`,
 * which is synchronous: live notifications can call it directly, while history goes through
 * `loadTurns` or `load` to `displayItem`, which then waits for screenshots and the media of user
 * messages. The deadlines of waits are the state kept between calls. A live start records one,
 * later projections of the same item read it back, and it stays until `forgetWaits` drops it.
 */
import type { DisplayItem } from '../../../common/conversation/index.ts'
import type { ItemEntry, RuntimeItem, RuntimeTurn } from '../../../common/runtime/index.ts'
import { agentWaitTimeout } from '../display/collaboration-display.ts'
import { displayItem } from '../display/display-item.ts'
import { attachmentAvailability } from '../messages/attachment-copies.ts'
import { userMessageImages } from '../messages/message-images.ts'
import { parseUserContent } from '../messages/user-content.ts'
import type { ConnectionContext } from './context.ts'
import { ItemPictures } from './item-pictures.ts'

type UserMedia = Pick<DisplayItem, 'images' | 'attachments'>

/** Makes the timeline's items of the runtime's, with what only this connection knows about them. */
export class ItemProjection {
  readonly pictures: ItemPictures
  /** When each pending wait for sub-agents ends, by item id. */
  private readonly waitDeadlines = new Map<string, number>()

  constructor(private readonly context: ConnectionContext) {
    this.pictures = new ItemPictures(context)
  }

  /** The item's id has its turn's in front. It is `live` when it has just started. */
  project(item: RuntimeItem, live = false): DisplayItem {
    const shown = displayItem(item)
    if (item.type === 'userMessage') return this.asWritten(item, shown)
    return item.type === 'collabAgentToolCall' ? this.withDeadline(item, shown, live) : shown
  }

  /** For the history: with the pictures and attachments of the user's messages. */
  load(entries: ItemEntry[]): Promise<DisplayItem[]> {
    // Turn `t1` and item `i1` become `t1:i1`, the form `forgetWaits` matches by prefix. The items
    // load concurrently, but `Promise.all` returns them in the order of the entries.
    return Promise.all(entries.map(({ turnId, item }) => this.displayItem({ ...item, id: `${turnId}:${item.id}` })))
  }

  /** For a thread that was read whole. */
  loadTurns(turns: RuntimeTurn[] = []): Promise<DisplayItem[]> {
    for (const turn of turns) this.context.rememberTurn(turn)
    return this.load(
      turns.flatMap(({ id, status, items }) => {
        // An item with no status of its own counts as completed unless its turn still runs, even
        // when the turn failed or was interrupted.
        const usualStatus = status === 'inProgress' ? status : 'completed'
        return items.map(item => ({ turnId: id, item: { ...item, status: item.status ?? usualStatus } }))
      }),
    )
  }

  async displayItem(item: RuntimeItem, threadId = this.context.state.threadId): Promise<DisplayItem> {
    const shown = this.project(item)
    // A failed capture is only reported. If it rejected here, `Promise.all` in `load` would reject
    // too and the whole history would be lost for one picture.
    if (threadId)
      await this.pictures.captureBrowserImage(item, threadId, shown.id).catch(error => this.context.diagnostic(error))
    return item.type === 'userMessage' ? { ...shown, ...(await this.loadUserMedia(shown, item.content)) } : shown
  }

  async loadUserMedia(shown: DisplayItem, content: unknown): Promise<UserMedia> {
    const root = this.context.attachmentRoot
    const [images, attachments] = await Promise.all([
      userMessageImages(content, root),
      attachmentAvailability(shown.attachments ?? [], root),
    ])
    // Empty lists are left out, so that spreading the result over an item can't replace its fields
    // with nothing.
    return { ...(images.length > 0 && { images }), ...(attachments.length > 0 && { attachments }) }
  }

  /** Of one turn, or of all. */
  forgetWaits(turnId?: string): void {
    for (const id of this.waitDeadlines.keys()) {
      // The colon is part of the match, since `t1` alone would also match `t10:i1`. A Map may lose
      // entries while its keys are being walked.
      if (!turnId || id.startsWith(`${turnId}:`)) this.waitDeadlines.delete(id)
    }
  }

  private asWritten({ clientId, content }: RuntimeItem<'userMessage'>, shown: DisplayItem): DisplayItem {
    const { events, attachmentRoot, userMessages } = this.context
    // Projecting a user message has this side effect each time, for history as well as for live
    // items.
    if (typeof clientId === 'string') events.emit('user-message-consumed', clientId)
    const { text, attachments } = parseUserContent(content, attachmentRoot, userMessages[clientId ?? ''])
    return { ...shown, text, ...(attachments.length > 0 && { attachments }) }
  }

  private withDeadline(item: RuntimeItem<'collabAgentToolCall'>, shown: DisplayItem, live: boolean): DisplayItem {
    const call = shown.collabToolCall
    if (call?.tool !== 'wait' || !call.pending) return shown
    // Only a live start sets a deadline, because the time at which history is read says nothing of
    // when the wait began. A start at 1,000,000 ms with a timeout of 30,000 ends at 1,030,000, and
    // a repeated start keeps that value.
    const timeoutMs = live && this.context.isMultiAgent ? agentWaitTimeout(item.arguments) : undefined
    if (timeoutMs && !this.waitDeadlines.has(shown.id)) this.waitDeadlines.set(shown.id, Date.now() + timeoutMs)
    const waitDeadlineAt = this.waitDeadlines.get(shown.id)
    return waitDeadlineAt ? { ...shown, collabToolCall: { ...call, waitDeadlineAt } } : shown
  }
}

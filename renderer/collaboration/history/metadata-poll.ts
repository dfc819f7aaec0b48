/*
 * Polls the metadata of the watched messages and writes it to the view store, from which the rows
 * read. `watch` sets the ids and reads unknown ones directly; the poller reads the whole set again
 * at intervals. An answer may name a quoted picture without a path, and such quotes go through a
 * queue that a few readers empty by fetching the quoted message's context. Each `start` opens a
 * new run with its own abort signal, and work from an ended run must not write to the store.
 */
import * as v from 'valibot'
import type { ConversationRef } from '../../../common/account/index.ts'
import {
  type CollaborationMessage,
  type MessageMetadata,
  messageMetadataSchema,
  type ReplyPreview,
} from '../../../common/collaboration/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { inBatches } from '../../../lib/pure/in-batches.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { conversationFeaturesPath, readService } from '../service/requests.ts'
import { type Poller, startCollaborationPoller } from '../sync/poller.ts'
import type { ConversationViewStore } from './conversation-view-store.ts'
import { resolveReplyImage } from './quotes.ts'

export const idsPerRequest = 80

const pollEveryMs = 5000
const timeout = 8000
const contextReadsAtOnce = 4
const answerSchema = v.object({ items: v.array(messageMetadataSchema) })

/** Keeps what is shown around these messages (discussion, quote, pin) current in the view store. */
export class MetadataPoll {
  private messageIds: string[] = []
  private poller: Poller | undefined
  /**
   * Until the first poll has begun, `watch` can leave its ids to that poll and save a request.
   */
  private hasPolled = false
  private stopping = new AbortController()
  /**
   * Stops each poll from queueing the same quote again while its picture still lacks a path.
   */
  private askedQuotes = new Set<string>()
  private waitingQuotes: string[] = []
  private contextReads = 0

  constructor(
    private readonly store: ConversationViewStore,
    private readonly conversation: ConversationRef,
  ) {}

  start(): Unsubscribe {
    const stopping = new AbortController()
    const poller = startCollaborationPoller(signal => this.poll(signal), pollEveryMs, { scope: this.conversation })
    this.stopping = stopping
    this.poller = poller
    this.hasPolled = false
    // A new array, not an emptied one: a reader of the earlier run still holds the old queue and
    // can't take ids from this one.
    this.waitingQuotes = []
    // Readers of an aborted run don't count themselves out, so the count starts again here.
    this.contextReads = 0
    return () => {
      poller()
      stopping.abort()
    }
  }

  /** New ones are asked for at once, and alone: among hundreds their rows would come late, and hold up the page. */
  async watch(messageIds: string[]): Promise<void> {
    this.messageIds = messageIds
    // Each quote is asked for once, but again after new messages or a return: the first time may have failed.
    this.askedQuotes = new Set(this.waitingQuotes)
    const known = this.store.metadata(this.conversation)
    const unknown = messageIds.filter(id => !known[id])
    if (!this.hasPolled || unknown.length === 0) return
    // The failed read has already put placeholders in the store, so this needs only to ask the
    // poller for another try.
    await this.read(unknown, this.stopping.signal).catch(() => this.refresh())
  }

  refresh(): void {
    this.poller?.refresh()
  }

  private async poll(signal: AbortSignal): Promise<void> {
    this.hasPolled = true
    await this.read(this.messageIds, signal)
  }

  private async read(messageIds: string[], signal: AbortSignal): Promise<void> {
    try {
      // One failed batch fails the whole read, so no partial answer is stored.
      const answers = await Promise.all(inBatches(messageIds, idsPerRequest).map(ids => this.request(ids, signal)))
      // The signal is checked after the wait, since the run may have ended in the meantime.
      if (!signal.aborted) this.take(messageIds, new Map(answers.flat().map(entry => [entry.message_id, entry])))
    } catch (error) {
      // Placeholders go in before the error travels on to the poller or to `watch`.
      if (!signal.aborted) this.standIn()
      throw error
    }
  }

  private async request(ids: string[], signal: AbortSignal): Promise<MessageMetadata[]> {
    const query = new URLSearchParams(ids.map(id => ['message_ids', id]))
    const path = `${conversationFeaturesPath(this.conversation)}/metadata?${query}`
    return (await readService(answerSchema, path, { signal, timeout })).items
  }

  private take(messageIds: string[], answered: Map<string, MessageMetadata>): void {
    const known = this.store.metadata(this.conversation)
    const onHand = this.messagesById()
    const entries = messageIds.map(id => {
      // An id that the answer leaves out still gets an entry, so its row can be drawn.
      const entry = answered.get(id) ?? placeholder(id)
      // The picture comes from the quoted message if the window holds it, else from the entry
      // known before. A poll thus doesn't undo a path that was already found.
      const reply = entry.reply && resolveReplyImage(entry.reply, onHand.get(entry.reply.message_id), known[id]?.reply)
      return { ...entry, reply }
    })
    this.update(entries)
    for (const { reply } of entries) {
      if (reply && lacksImagePath(reply) && !this.askedQuotes.has(reply.message_id)) this.queueQuote(reply.message_id)
    }
  }

  /** A row is drawn only once it has metadata, so a failed poll must not leave it without. */
  private standIn(): void {
    const known = this.store.metadata(this.conversation)
    const onHand = this.messagesById()
    // Ids with metadata are left out, so a failure doesn't overwrite what an earlier poll brought.
    const missing = this.messageIds.filter(id => !known[id])
    this.update(missing.map(id => placeholder(id, onHand.get(id)?.reply_to_message_id)))
  }

  private queueQuote(messageId: string): void {
    this.askedQuotes.add(messageId)
    this.waitingQuotes.push(messageId)
    // With ten quotes queued in a row, the first four each start a reader, and the other six wait
    // until a reader is free.
    if (this.contextReads < contextReadsAtOnce) void this.readQuotes()
  }

  private async readQuotes(): Promise<void> {
    // The queue and the signal are taken once, so this reader stays with the run that it began in.
    const { waitingQuotes } = this
    const { signal } = this.stopping
    this.contextReads++
    for (let id = waitingQuotes.shift(); id && !signal.aborted; id = waitingQuotes.shift()) {
      // After a failure the quote keeps its placeholder.
      const context = await CollaborationApi.messageContext(this.conversation, id, { signal, timeout }).catch(() => {})
      if (context && !signal.aborted) this.settleQuote(id, context)
    }
    // After an abort the count may already belong to a new run, so it is left alone.
    if (!signal.aborted) this.contextReads--
  }

  private settleQuote(messageId: string, context: CollaborationMessage[]): void {
    const quoted = context.find(message => message.message_id === messageId)
    // The store is read afresh after the wait, and several rows can quote the same message. If the
    // context doesn't contain the quoted message, the quote becomes unavailable.
    const settled = Object.values(this.store.metadata(this.conversation)).flatMap(entry => {
      if (!entry.reply?.available || entry.reply.message_id !== messageId) return []
      return {
        ...entry,
        reply: quoted ? resolveReplyImage(entry.reply, quoted) : { message_id: messageId, available: false },
      }
    })
    this.update(settled)
  }

  private update(entries: MessageMetadata[]): void {
    this.store.updateMetadata(this.conversation, Object.fromEntries(entries.map(entry => [entry.message_id, entry])))
  }

  private messagesById(): Map<string, CollaborationMessage> {
    // Without a window the map is empty, and quotes fall back to what was known.
    return new Map(this.store.findWindow(this.conversation)?.items.map(message => [message.message_id, message]))
  }
}

function placeholder(message_id: string, quotedId?: string | null): MessageMetadata {
  // `pending` tells a quote that is still awaited from one that was settled as unavailable.
  const reply = quotedId ? { message_id: quotedId, available: false, pending: true } : null
  return { message_id, reply, discussion_count: 0 }
}

/**
 * A quote without a picture needs no context. One with either path is complete.
 */
function lacksImagePath({ available, image }: ReplyPreview): boolean {
  return available && image !== undefined && !image.content_path && !image.preview_path
}

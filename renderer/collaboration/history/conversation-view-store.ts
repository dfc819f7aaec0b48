/*
 * Keeps one account's recent conversations in memory and mirrors them to the desktop's cache.
 * Hydrating learns the signed-in revision and restores stored views, except where a live window
 * already has content. From then on each change moves its conversation to the end of the map and
 * arms a delayed save, after which the oldest unpinned ones are evicted if the limits are
 * exceeded. Changes from the service's feed recall messages or remove whole conversations. Views
 * follow along through the store's generation and a separate signal for metadata.
 */
import { type BusinessChangePage, type ConversationRef, conversationKey } from '../../../common/account/index.ts'
import {
  type CollaborationMessage,
  type ConversationViewIndex,
  type ConversationViewRequest,
  type ConversationViewSnapshot,
  changeFeedEffect,
  forgetRecalledMessages,
  messageWindowLimits,
  metadataLimit,
  type ReadingPosition,
  validateConversationView,
} from '../../../common/collaboration/index.ts'
import { Emitter, type Unsubscribe } from '../../../lib/pure/emitter.ts'
import { inBatches } from '../../../lib/pure/in-batches.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { jsonSize } from '../../../lib/pure/text/utf8-size.ts'
import { askDesktop, keepUnchanged, Store, signedInRevision } from '../../base/index.ts'
import { chunkSize, MessageWindow } from './message-window.ts'

/**
 * Trimming goes on until both limits are met or only pinned conversations are left, so pins can
 * keep the store above them.
 */
const limits = { entries: 16, bytes: 64 * MiB }
const saveDelayMs = 250
const noMetadata: ConversationViewIndex = {}

interface Entry extends ConversationRef {
  history: MessageWindow
  reading: ReadingPosition
  metadata: ConversationViewIndex
  /** Of its last save. */
  bytes: number
  /**
   * How many tombstones the last save covered. A window with more of them is saved without delay.
   */
  savedRecalls: number
  /**
   * Set while a delayed save is waiting, which keeps further changes from arming a second one.
   */
  cancelSave?: () => void
  /** It came from the desktop's cache, and the service hasn't confirmed it yet. */
  local: boolean
}

interface ViewStoreState {
  ready: boolean
  /** Rises when windows were restored, confirmed, removed or had messages recalled by the change feed. */
  generation: number
}

/** One account's recently opened conversations as they were last seen: messages, reading position and metadata. */
export class ConversationViewStore extends Store<ViewStoreState> {
  /** The least recently changed comes first. */
  private readonly entries = new Map<string, Entry>()
  /**
   * Counts rather than flags, because several views may hold the same conversation at once.
   */
  private readonly pins = new Map<string, number>()
  /**
   * Keys are never taken out again, which is what makes a removal final for this store.
   */
  private readonly removed = new Set<string>()
  private readonly metadataChanges = new Emitter<Record<string, []>>()
  private readonly end = this.start()
  /**
   * Shared by all callers, so the stored views are restored only once.
   */
  private hydration: Promise<void> | undefined
  /**
   * Unknown until hydration has asked for it. Requests to the desktop are dropped until then.
   */
  private revision: number | undefined

  constructor(
    readonly owner: string,
    private readonly loadViews: (revision: number) => Promise<unknown[]>,
  ) {
    super({ ready: false, generation: 0 })
  }

  get active(): boolean {
    return !this.ended
  }

  findWindow(conversation: ConversationRef): MessageWindow | undefined {
    return this.find(conversation)?.history
  }

  /** Registers an empty one when the conversation has none. */
  windowOf(conversation: ConversationRef): MessageWindow {
    return this.entryOf(conversation).history
  }

  /** For a service that doesn't page by sequence, and answers with the whole list. */
  remember(conversation: ConversationRef, messages: CollaborationMessage[]): CollaborationMessage[] {
    const history = this.windowOf(conversation)
    // The very same list is already in the window, so restoring it would only cause needless
    // changes.
    if (history.items === messages) return messages
    // The list is cut into chunks and only the newest ones are kept, up to the window's limit.
    // `covered` becomes the highest sequence number: messages 3, 9 and 5 give 9, and an empty list
    // gives 0, which still counts as loaded.
    return history.restore({
      ...history.snapshot(),
      chunks: inBatches(messages, chunkSize)
        .slice(-messageWindowLimits.chunks)
        .map(items => ({ items, older: null })),
      receipts: [],
      covered: messages.reduce((highest, message) => Math.max(highest, message.sequence_no), 0),
      hasNewer: false,
      catchingUp: false,
    })
  }

  getReading(conversation: ConversationRef): ReadingPosition | undefined {
    return this.find(conversation)?.reading
  }

  updateReading(conversation: ConversationRef, position: ReadingPosition): void {
    const entry = this.find(conversation)
    if (!entry) return
    // Only saved, not announced: the view that reports its position doesn't need to be redrawn for
    // it.
    entry.reading = position
    this.changed(entry)
  }

  isLocal(conversation: ConversationRef): boolean {
    return this.find(conversation)?.local ?? false
  }

  confirm(conversation: ConversationRef): void {
    const entry = this.find(conversation)
    if (!entry?.local) return
    entry.local = false
    this.announce()
  }

  metadata(conversation: ConversationRef): ConversationViewIndex {
    return this.find(conversation)?.metadata ?? noMetadata
  }

  subscribeMetadata(conversation: ConversationRef, listener: () => void): Unsubscribe {
    return this.metadataChanges.on(conversationKey(conversation), listener)
  }

  /** An entry that says the same as before stays the same object, so its row isn't drawn again. */
  updateMetadata(conversation: ConversationRef, patch: ConversationViewIndex): void {
    const entry = this.find(conversation)
    if (!entry || !this.active) return
    const { items, tombstones } = entry.history
    const shown = new Set(items.map(message => message.message_id))
    // The patch wins over what was there, and metadata of messages no longer in the window is
    // dropped. An empty patch therefore does nothing but prune.
    const kept = Object.entries({ ...entry.metadata, ...patch }).filter(([id]) => shown.has(id))
    const pruned = forgetRecalledMessages(Object.fromEntries(kept.slice(-metadataLimit)), tombstones)
    const metadata = keepUnchanged(entry.metadata, pruned)
    // Nothing new was said, so neither a save nor a signal is needed.
    if (metadata === entry.metadata) return
    entry.metadata = metadata
    this.changed(entry)
    this.metadataChanges.emit(conversationKey(entry))
  }

  /** Keeps a conversation from being evicted until the returned function is called. */
  pin(conversation: ConversationRef): Unsubscribe {
    const key = conversationKey(conversation)
    // Two pins make 2. The first release leaves 1 and still protects the conversation, the second
    // leaves 0. Each returned function must therefore be called just once.
    const count = (step: number) => this.pins.set(key, (this.pins.get(key) ?? 0) + step)
    count(1)
    return () => {
      count(-1)
      // The conversation may have been held above the limits only by this pin.
      this.trim()
    }
  }

  /** For good: this store never saves or restores that conversation again. */
  remove({ kind, id }: ConversationRef): void {
    const key = conversationKey({ kind, id })
    // Marked before the eviction, so that a window someone still holds can't have its conversation
    // saved again.
    this.removed.add(key)
    this.evict(key)
    // Sent after the eviction, so that listeners who read the metadata now find none.
    this.metadataChanges.emit(key)
    this.tellDesktop(revision => ({ kind: 'remove', revision, conversationKind: kind, id }))
  }

  removeAll(kind: ConversationRef['kind']): void {
    for (const entry of this.entries.values()) {
      if (entry.kind === kind) this.remove(entry)
    }
    // One announcement for the whole loop, since `remove` makes none itself.
    this.announce()
  }

  hydrate(): Promise<void> {
    // Ready is set even when restoring failed, so a view that waits for it isn't held up for good.
    this.hydration ??= this.restoreViews()
      // Without them each conversation waits for the service.
      .catch(() => {})
      .then(() => this.set({ ready: true, generation: this.state.generation + 1 }))
    return this.hydration
  }

  applyChanges(page: BusinessChangePage): void {
    if (!this.active) return
    let hasChanged = false
    // Works on a copy, because a change moves its entry to the end of the map, where a loop over
    // the map itself would meet it again.
    for (const entry of [...this.entries.values()]) {
      const { invalidate, recalledIds } = changeFeedEffect(page, entry)
      // Recalls that the window already knows are left out, so a repeated page causes no further
      // announcement.
      const recalls = recalledIds.filter(id => !entry.history.tombstones.has(id))
      if (invalidate) this.remove(entry)
      else for (const id of recalls) entry.history.recall(id, new Date().toISOString())
      hasChanged ||= invalidate || recalls.length > 0
    }
    if (hasChanged) this.announce()
  }

  close(): void {
    // Saving has to come first: once the store has ended, the desktop is told nothing more.
    for (const entry of this.entries.values()) this.save(entry)
    this.end()
  }

  private find(conversation: ConversationRef): Entry | undefined {
    return this.entries.get(conversationKey(conversation))
  }

  private entryOf({ kind, id }: ConversationRef): Entry {
    const known = this.find({ kind, id })
    if (known) return known
    const history = new MessageWindow()
    const reading = { top: 0, following: true }
    const entry = { kind, id, history, reading, metadata: noMetadata, bytes: 0, savedRecalls: 0, local: false }
    history.setOnChange(() => {
      // A view may still hold the window of an evicted or removed conversation. Its changes must
      // not put the old entry back into the map.
      if (!this.active || this.find(entry) !== entry) return
      // The empty patch drops metadata of messages that have just left the window or were
      // recalled.
      this.updateMetadata(entry, noMetadata)
      this.changed(entry)
    })
    // This is also what puts the new entry into the map.
    this.changed(entry)
    return entry
  }

  private async restoreViews(): Promise<void> {
    const revision = await signedInRevision()
    if (!this.active) return
    // Set before the views are loaded, so that changes made in the meantime can already be saved.
    this.revision = revision
    const views = await this.loadViews(revision)
    // The store may have been closed during the wait, for instance by a change of account.
    if (!this.active) return
    for (const view of views.filter(validateConversationView)) this.restoreView(view)
    this.trim()
  }

  private restoreView(view: ConversationViewSnapshot): void {
    const key = conversationKey(view)
    const live = this.findWindow(view)
    // Live content is newer than the cache and wins. A window that was merely registered, without
    // messages or coverage, is still filled.
    if (this.removed.has(key) || (live && (live.covered !== undefined || live.items.length > 0))) return
    const entry = this.entryOf(view)
    // Set before the window is restored, so that tombstones from the cache don't count as new
    // recalls and cause an immediate save.
    entry.savedRecalls = view.window.tombstones.length
    entry.history.restore(view.window)
    entry.reading = view.reading
    entry.metadata = forgetRecalledMessages(view.metadata ?? noMetadata, entry.history.tombstones)
    // Stays until `confirm` is called for this conversation.
    entry.local = true
    entry.bytes = bytesOf(entry)
    this.metadataChanges.emit(key)
  }

  private changed(entry: Entry): void {
    // A recalled text must not wait on the disk for a save that a crash may prevent.
    if (entry.history.tombstones.size > entry.savedRecalls) {
      // Raised before the save, so that the same recalls don't trigger another one at the next
      // change.
      entry.savedRecalls = entry.history.tombstones.size
      this.save(entry)
    }
    const key = conversationKey(entry)
    // Deleting and setting again moves the entry to the end, which keeps the map in the order that
    // `trim` relies on.
    this.entries.delete(key)
    this.entries.set(key, entry)
    // Further changes don't restart the delay: with changes at 0, 100 and 200 ms there is one save
    // at 250 ms, holding all three. A busy conversation is therefore saved regularly too.
    entry.cancelSave ??= this.timers.after(saveDelayMs, () => {
      entry.cancelSave = undefined
      entry.bytes = bytesOf(entry)
      this.save(entry)
      this.trim()
    })
  }

  private save(entry: Entry): void {
    if (this.removed.has(conversationKey(entry))) return
    this.tellDesktop(revision => ({ kind: 'save', revision, view: snapshotOf(entry) }))
  }

  private trim(): void {
    let totalBytes = [...this.entries.values()].reduce((sum, entry) => sum + entry.bytes, 0)
    // Goes from the oldest to the newest and checks the limits before each one. With 17 small
    // entries the first unpinned one goes, and the next check ends the loop at 16.
    for (const [key, entry] of this.entries) {
      if (this.entries.size <= limits.entries && totalBytes <= limits.bytes) return
      if (this.pins.get(key)) continue
      // Has to come before the eviction, which cancels a waiting save and would lose the latest
      // changes.
      this.save(entry)
      this.evict(key)
      totalBytes -= entry.bytes
    }
  }

  private evict(key: string): void {
    // Otherwise the timer would later save a conversation that is gone from the store.
    this.entries.get(key)?.cancelSave?.()
    this.entries.delete(key)
  }

  private announce(): void {
    this.set({ generation: this.state.generation + 1 })
  }

  /** A view that isn't saved only costs a slower first look. */
  private tellDesktop(request: (revision: number) => ConversationViewRequest): void {
    // The request is built by a function, so that no snapshot is made when it can't be sent.
    const { revision } = this
    if (this.active && revision !== undefined)
      void askDesktop(() => window.desktop.collaborationView(request(revision)))
  }
}

function snapshotOf({ kind, id, history, metadata, reading }: Entry): ConversationViewSnapshot {
  return { version: 1, kind, id, at: Date.now(), window: history.snapshot(), metadata, reading }
}

/**
 * Holds its keys weakly, so that measuring a message doesn't keep it in memory after its window is
 * gone.
 */
const sizes = new WeakMap<object, number>()

/** Nearly what its snapshot takes. A message or its metadata never changes, so each is measured only once. */
function bytesOf({ history, metadata, reading }: Entry): number {
  let bytes = jsonSize(reading)
  for (const record of [...history.items, ...Object.values(metadata)]) {
    const size = sizes.get(record) ?? jsonSize(record)
    sizes.set(record, size)
    bytes += size
  }
  return bytes
}

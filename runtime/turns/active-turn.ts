/*
 * Keeps what a running turn shares with its helpers: its key, its abort signal and the items it
 * has started. New items and entries pass a check of the signal first, and an aborted signal can't
 * be reset, so `stop` is final.
 */
import type { ItemFields, ItemType } from '../../common/runtime/index.ts'
import type { Core } from '../core.ts'
import type { Entry } from '../model/conversation.ts'
import type { StoredThread } from '../store/threads.ts'
import type { StoredTurn, TurnKey } from '../store/turns.ts'
import type { EndStatus } from '../tools/tool.ts'
import { LiveItem } from './live-item.ts'

/** A turn that runs in this process. Once it is stopped, late work can add nothing to it. */
export class ActiveTurn {
  readonly key: TurnKey
  private readonly controller = new AbortController()
  /**
   * Items completed elsewhere stay listed until `closeItems`, so each pass asks `isOpen`.
   */
  private openItems: Pick<LiveItem<ItemType>, 'isOpen' | 'complete' | 'checkpoint'>[] = []

  constructor(
    private readonly core: Core,
    readonly thread: StoredThread,
    readonly stored: StoredTurn,
  ) {
    this.key = { threadId: stored.threadId, turnId: stored.turnId }
  }

  get signal(): AbortSignal {
    return this.controller.signal
  }

  stop(): void {
    this.controller.abort()
  }

  startItem<Type extends ItemType>(type: Type, fields: ItemFields[Type]): LiveItem<Type> {
    this.signal.throwIfAborted()
    const item = new LiveItem(this.core, this.key, type, fields)
    this.openItems.push(item)
    return item
  }

  /** The client would show an item that is left open as running for ever. */
  closeItems(status: EndStatus): void {
    // The signal isn't checked here, so items can still be closed after `stop`.
    for (const item of this.openItems) {
      if (item.isOpen) item.complete(status)
    }
    this.openItems = []
  }

  checkpoint(): void {
    for (const item of this.openItems) {
      if (item.isOpen) item.checkpoint()
    }
  }

  conversation(): Entry[] {
    // Covers the whole thread, earlier turns included.
    return this.core.store.conversations.read(this.key.threadId)
  }

  remember(entries: Entry[]): void {
    // Nothing is awaited between check and write, so no stop can slip in between.
    this.signal.throwIfAborted()
    this.core.store.conversations.append(this.key, entries)
  }
}

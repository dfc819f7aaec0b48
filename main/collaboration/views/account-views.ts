import { join } from 'node:path'
import { type BusinessChangePage, type ConversationRef, conversationKey } from '../../../common/account/index.ts'
import {
  type ConversationViewSnapshot,
  changeFeedEffect,
  collaborationViewBytesLimit,
} from '../../../common/collaboration/index.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import type { AccountScope } from '../account-scoped.ts'
import { buryRecalled, toTextWithoutSecrets } from './view-rules.ts'
import { mostViews, ViewsFile } from './views-file.ts'

const writeDelayMs = 400

export interface AccountViewsDependencies {
  folder: string
  sealer: Sealer
  clock: Clock
}

/** Kept as it is written, so that a save costs only the view that changed. */
interface KeptView extends ConversationRef {
  json: Buffer
  tombstones: Map<string, string>
}

/** The views of one account revision. */
export class AccountViews {
  /** The least recently saved comes first. */
  private readonly views = new Map<string, KeptView>()
  /** A save that was on its way when access ended must not bring the conversation back. */
  private readonly removed = new Set<string>()
  private readonly writes = new SerialQueue()
  private readonly timers = new Timers()
  /** Without a file, because its key can't be read, the views live in memory alone. */
  private readonly opened: Promise<ViewsFile | undefined>
  private cancelDelayedWrite: (() => void) | undefined
  private dirty = false

  constructor(
    private readonly dependencies: AccountViewsDependencies,
    private readonly scope: AccountScope,
  ) {
    this.opened = this.open().catch(() => undefined)
  }

  async load(): Promise<ConversationViewSnapshot[]> {
    await this.scope.fence.after(this.opened)
    return [...this.views.values()].map(toSnapshot)
  }

  async save(view: ConversationViewSnapshot): Promise<void> {
    await this.scope.fence.after(this.opened)
    const key = conversationKey(view)
    if (this.removed.has(key)) return
    const known = this.views.get(key)?.tombstones ?? new Map<string, string>()
    const tombstones = new Map([...known, ...view.window.tombstones])
    const kept = toKept(buryRecalled(view, tombstones))
    if (kept.json.length > collaborationViewBytesLimit) return
    this.views.delete(key)
    this.views.set(key, kept)
    this.trim()
    if (tombstones.size > known.size) await this.writeNow()
    else this.writeSoon()
  }

  async remove(conversation: ConversationRef): Promise<void> {
    await this.scope.fence.after(this.opened)
    this.drop(conversationKey(conversation))
    await this.writeNow()
  }

  async applyChanges(page: BusinessChangePage): Promise<void> {
    await this.scope.fence.after(this.opened)
    for (const [key, kept] of this.views) {
      const { invalidate, recalledIds } = changeFeedEffect(page, kept)
      if (invalidate) this.drop(key)
      else this.recall(key, kept, recalledIds)
    }
    // Also when this page changed nothing: it may be here again because its first write failed.
    if (this.dirty) await this.writeNow()
  }

  async close(): Promise<void> {
    this.timers.close()
    // What isn't kept is fetched again.
    await this.write().catch(() => {})
    this.views.clear()
    const file = await this.opened
    file?.forgetKey()
  }

  private async open(): Promise<ViewsFile> {
    const { owner, predecessorClosed } = this.scope
    await predecessorClosed
    const file = await ViewsFile.open(join(this.dependencies.folder, sha256Hex(owner)), owner, this.dependencies.sealer)
    for (const view of await file.read()) this.views.set(conversationKey(view), toKept(view))
    return file
  }

  private drop(key: string): void {
    this.removed.add(key)
    this.views.delete(key)
    this.dirty = true
  }

  private recall(key: string, kept: KeptView, messageIds: string[]): void {
    const { tombstones } = kept
    const now = new Date(this.dependencies.clock.now()).toISOString()
    const added = messageIds.filter(id => !tombstones.has(id)).map(id => [id, now] as const)
    if (added.length === 0) return
    this.views.set(key, toKept(buryRecalled(toSnapshot(kept), new Map([...tombstones, ...added]))))
    this.dirty = true
  }

  private trim(): void {
    // Each view is followed by a comma or the closing bracket.
    let totalBytes = [...this.views.values()].reduce((sum, { json }) => sum + json.length + 1, 1)
    for (const [key, { json }] of this.views) {
      if (this.views.size <= mostViews && totalBytes <= collaborationViewBytesLimit) return
      this.views.delete(key)
      totalBytes -= json.length + 1
    }
  }

  private writeSoon(): void {
    this.dirty = true
    this.cancelDelayedWrite ??= this.timers.after(writeDelayMs, () => {
      this.cancelDelayedWrite = undefined
      // The views stay dirty, and go with the next write.
      this.write().catch(() => {})
    })
  }

  /** What was recalled or removed leaves the disk before the caller goes on. */
  private writeNow(): Promise<void> {
    this.dirty = true
    this.cancelDelayedWrite?.()
    this.cancelDelayedWrite = undefined
    return this.scope.fence.after(this.write())
  }

  private write(): Promise<void> {
    return this.writes.run(async () => {
      const file = await this.opened
      if (!file || !this.dirty) return
      this.dirty = false
      try {
        await file.write([...this.views.values()].map(({ json }) => json))
      } catch (error) {
        this.dirty = true
        throw error
      }
    })
  }
}

function toKept(view: ConversationViewSnapshot): KeptView {
  const { kind, id, window } = view
  return { kind, id, json: Buffer.from(toTextWithoutSecrets(view)), tombstones: new Map(window.tombstones) }
}

function toSnapshot({ json }: KeptView): ConversationViewSnapshot {
  return JSON.parse(String(json))
}

/*
 * Connects the memory store to the runtime: it answers the requests that switch and show memory,
 * starts the learner in the background, and gives turns their instructions and tools. The requests
 * work without memory settings, while learning, instructions and tools depend on them. All share
 * one store, opened by whichever needs it first. `close` has to come last, because a later use
 * would open the store again.
 */
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { MemoryAccess } from '../../common/runtime/index.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import type { Extension, ExtensionHost, RequestHandlers } from '../extension.ts'
import type { Tool, TurnFacts } from '../tools/tool.ts'
import { Learner } from './learner.ts'
import { type MemorySettings, readMemorySettings } from './memory-settings.ts'
import { type MemoryState, MemoryStore } from './memory-store.ts'
import { memoryInstructions } from './memory-texts.ts'
import { saveMemoryTool, searchMemoryTool } from './memory-tools.ts'

const catchUpMs = 30_000
const recentNotesShown = 10

export class MemoryExtension implements Extension {
  private readonly settings: MemorySettings | undefined
  private readonly closing = new AbortController()
  private opened: MemoryStore | undefined
  private learning: Promise<void> | undefined

  // Every operation is one transaction, so none is ever left pending.
  readonly requests: RequestHandlers = {
    'memory/access/read': () => this.access(),
    'memory/control': ({ operation, clientActionId }) => {
      // Carried out before `access` reads the state, so the reply shows the new epoch.
      this.store.control(operation, clientActionId)
      return { state: this.access() }
    },
    'memory/status': () => {
      const { enabled, summary } = this.store.state()
      return { v2Ready: enabled && summary !== '' }
    },
  }

  constructor(private readonly host: ExtensionHost) {
    this.settings = readMemorySettings(host.config.settings)
  }

  start(): void {
    const { settings, host } = this
    if (!settings?.generate_memories) return
    // Being async, this turns a failure to open the store into a rejection. It is logged below
    // instead of being thrown out of `start`.
    const learn = async () => new Learner(this.store, settings, host).run(this.closing.signal)
    this.learning = learn().catch(error => host.log('memory-unavailable', { reason: messageOf(error) }))
  }

  instructions(): string | undefined {
    return this.whileUsable(({ summary }) => {
      // New notes come oldest first, so this takes the latest ten. They are shown beside the
      // summary because it doesn't contain them yet.
      const recent = this.store.newNotes().slice(-recentNotesShown)
      return memoryInstructions(summary, recent, this.settings?.dedicated_tools ?? false)
    })
  }

  tools({ thread, permissions }: TurnFacts): Tool[] {
    if (!this.settings?.dedicated_tools) return []
    const tools = this.whileUsable(({ epoch }) => {
      const search = searchMemoryTool(this.store, signal => this.caughtUp(signal))
      // A thread that isn't the root, or a turn under a read-only policy, can search but not save.
      const maySave = thread.isRoot && permissions.sandboxPolicy.type !== 'readOnly'
      // The epoch is the one at the time the tools are made. `addNote` refuses a note under an
      // epoch that has passed.
      return maySave ? [search, saveMemoryTool(this.store, epoch)] : [search]
    })
    return tools ?? []
  }

  async close(): Promise<void> {
    this.closing.abort()
    // The learner still uses the store to release its claim, so the store may close only after
    // this. The promise can't reject, since `start` catches its failures.
    await this.learning
    this.opened?.close()
    this.opened = undefined
  }

  private get store(): MemoryStore {
    // If opening fails, the field stays undefined and the next use tries again.
    this.opened ??= new MemoryStore(join(this.host.config.home, 'memory_1.sqlite'), this.host.clock)
    return this.opened
  }

  private access(): MemoryAccess {
    const { epoch, enabled } = this.store.state()
    return { protocolVersion: 1, epoch, enabled, readable: enabled, pendingActionId: null }
  }

  /** Read anew each time, since another process switches and clears it. A memory that fails must not stop the work. */
  private whileUsable<Result>(use: (state: MemoryState) => Result): Result | undefined {
    try {
      // Without `use_memories` the store isn't even opened here.
      const state = this.settings?.use_memories ? this.store.state() : undefined
      return state?.enabled ? use(state) : undefined
    } catch (error) {
      this.host.log('memory-unavailable', { reason: messageOf(error) })
      return undefined
    }
  }

  private async caughtUp(signal: AbortSignal): Promise<void> {
    // Waits for the learner, but at most 30 seconds. If none was started, `learning` is undefined
    // and the race ends at once. An abort rejects the delay and so the wait, and `ref: false`
    // keeps the timer from holding the process open.
    await Promise.race([this.learning, delay(catchUpMs, undefined, { signal, ref: false })])
  }
}

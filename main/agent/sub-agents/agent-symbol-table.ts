import { setTimeout as sleep } from 'node:timers/promises'
import { type AgentSymbol, parseAgentSymbol, pickAgentSymbol } from '../../../common/conversation/index.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { KeyedSingleFlight } from '../../../lib/pure/waiting/single-flight.ts'

interface AgentSymbolTableDependencies {
  /** The session's own map, by child thread id. The table writes into it. */
  stored: Record<string, unknown>
  save(): Promise<void>
  changed(): void
  diagnostic(failure: unknown): void
  random(): number
  /** Whether the table still belongs to the account and the connection that it was made for. */
  active(): boolean
}

export const symbolOwnerChanged = 'AGENT_SYMBOL_OWNER_CHANGED'
const retryDelaysMs = [100, 200]

/** Gives each child of a session its symbol. One is shown only when it is saved, so it never changes afterwards. */
export class AgentSymbolTable {
  private readonly committed = new Map<string, AgentSymbol>()
  private readonly reserved = new Map<string, AgentSymbol>()
  private readonly saves = new KeyedSingleFlight<void>()
  private disposed = false

  constructor(private readonly dependencies: AgentSymbolTableDependencies) {
    for (const [threadId, value] of Object.entries(dependencies.stored)) {
      const symbol = parseAgentSymbol(value)
      if (symbol) this.committed.set(threadId, symbol)
    }
  }

  snapshot(): Record<string, AgentSymbol> {
    return Object.fromEntries(this.committed)
  }

  /** A failed save is a diagnostic, and the next call saves the same symbol again. */
  async ensure(threadId: string): Promise<void> {
    if (!this.isLive || this.committed.has(threadId)) return
    await this.saves.run(threadId, () => this.assign(threadId))
  }

  dispose(): void {
    this.disposed = true
  }

  private get isLive(): boolean {
    return !this.disposed && this.dependencies.active()
  }

  private async assign(threadId: string): Promise<void> {
    const { stored, random, changed, diagnostic } = this.dependencies
    // Another table may have chosen it meanwhile, for a remote reader.
    const chosen = this.reserved.get(threadId) ?? parseAgentSymbol(stored[threadId])
    // A later version may have written it.
    if (!chosen && Object.hasOwn(stored, threadId)) return diagnostic(new Error('AGENT_SYMBOL_INVALID_RECORD'))
    const symbol = chosen ?? pickAgentSymbol([...this.committed.values(), ...this.reserved.values()], random)
    this.reserved.set(threadId, symbol)
    stored[threadId] = symbol
    try {
      await this.save()
    } catch (error) {
      if (!this.disposed) diagnostic(error)
      return
    }
    if (!this.isLive) return
    this.committed.set(threadId, symbol)
    this.reserved.delete(threadId)
    changed()
  }

  private async save(attempt = 0): Promise<void> {
    if (!this.isLive) throw new Error(symbolOwnerChanged)
    try {
      await this.dependencies.save()
    } catch (error) {
      const delayMs = retryDelaysMs[attempt]
      if (delayMs === undefined || this.disposed || messageOf(error) === symbolOwnerChanged) throw error
      await sleep(delayMs)
      await this.save(attempt + 1)
    }
  }
}

/*
 * Hands a connection the stored objects of its session and of its sub-agents' threads, creating
 * them on first use. Each object is also passed to `file?.lend`. The callbacks for read marks and
 * symbols first ask whether the state and the connection are still current, so that a closed
 * connection triggers no more saves through them.
 */
import { emptyInteractions } from '../../../common/conversation/index.ts'
import { isRecord } from '../../../lib/pure/records.ts'
import { type AgentConnectionDependencies, AgentSymbolTable, symbolOwnerChanged } from '../../agent/index.ts'
import type { SessionContext } from '../session-context.ts'

type SubAgentRecords = Pick<
  AgentConnectionDependencies,
  'agentReads' | 'agentReadPersist' | 'agentSymbols' | 'childRecords'
>

/** A connection works on the state's own objects, so that the next save stores what it changes. */
export function lendThreadRecords({ data, file }: Pick<SessionContext, 'data' | 'file'>, threadId: string) {
  // Put into the data first and read back below, so that the connection gets the very object that
  // is stored.
  data.userMessages[threadId] ??= {}
  data.interactions[threadId] ??= emptyInteractions()
  const userMessages = data.userMessages[threadId]
  const interactions = data.interactions[threadId]
  file?.lend(userMessages, interactions)
  return { userMessages, interactions }
}

/** What a session keeps of its sub-agents. `isOpen` tells whether the manager still holds its connection. */
export function lendSubAgentRecords(
  context: SessionContext,
  sessionId: string,
  isOpen: () => boolean,
): SubAgentRecords {
  const { data, file } = context
  const fence = context.stateFence()
  const isCurrent = () => fence.holds && isOpen()
  data.agentReads ??= {}
  data.agentReads[sessionId] ??= {}
  file?.lend(data.agentReads[sessionId])
  return {
    agentReads: data.agentReads[sessionId],
    agentReadPersist() {
      if (isCurrent()) context.saveSoon()
    },
    agentSymbols: symbolTableOf(context, sessionId, isCurrent),
    // A sub-agent's thread keeps its records under its own id, in the same maps as a session.
    childRecords: threadId => lendThreadRecords({ data, file }, threadId),
  }
}

export function symbolTableOf(
  context: SessionContext,
  sessionId: string,
  active: () => boolean,
): AgentSymbolTable | undefined {
  const { data, owner } = context
  data.agentSymbols ??= {}
  // A missing table or entry starts empty. One that exists but isn't a record is reported and left
  // as it was found, and the connection goes without symbols.
  const stored = isRecord(data.agentSymbols) ? (data.agentSymbols[sessionId] ?? {}) : undefined
  if (!isRecord(stored)) {
    context.report(new Error('AGENT_SYMBOL_INVALID_TABLE'))
    return undefined
  }
  data.agentSymbols[sessionId] = stored
  context.file?.lend(stored)
  async function checkOwner(): Promise<void> {
    if ((await context.localAuthorize()) !== owner || !active()) throw new Error(symbolOwnerChanged)
  }
  return new AgentSymbolTable({
    stored,
    active,
    random: Math.random,
    changed: () => context.events.emit('change'),
    diagnostic(failure) {
      if (active()) context.report(failure)
    },
    async save() {
      await checkOwner()
      await context.persist()
      // Asked again because the account may change or the connection close during the write. The
      // save then fails instead of counting as done.
      await checkOwner()
    },
  })
}

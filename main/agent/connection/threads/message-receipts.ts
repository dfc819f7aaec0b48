/*
 * Answers whether a message reached the runtime, going from cheap evidence to costly. A receipt is
 * asked of the runtime first; if that settles nothing, the message is looked for among the items
 * already loaded and then in the stored thread. With no active turn the thread is reconciled
 * before that. Finding the message proves that it was accepted, but not finding it proves nothing,
 * since the search is limited.
 */
import type { RuntimeItem, TurnReceipt } from '../../../../common/runtime/index.ts'
import type { RuntimeClient } from '../../runtime-client.ts'
import type { ConnectionContext } from '../context.ts'
import type { RuntimeConnector } from '../runtime/runtime-connector.ts'
import type { ThreadOpener } from './thread-opener.ts'
import { confirmUnstartedThread, readThread, readWholeThread, shortRequestMs } from './thread-queries.ts'

interface MessageReceiptsDependencies {
  context: ConnectionContext
  connector: RuntimeConnector
  opener: ThreadOpener
}

/**
 * With 100 items a page, a search covers at most the newest 1600 items of a paged thread.
 */
const searchedPages = 16
const reconcileLimitMs = 30_000

/** Finds out whether the runtime has taken a message whose sending ended without an answer. */
export class MessageReceipts {
  constructor(private readonly dependencies: MessageReceiptsDependencies) {}

  async messageReceipt(clientUserMessageId: string): Promise<TurnReceipt> {
    const client = await this.dependencies.connector.connect()
    const { threadId } = this.dependencies.context.state
    if (!threadId) return { state: 'unknown' }
    // A thread that never had a turn cannot have taken a message, so the answer is clear without
    // asking for a receipt.
    if (await this.isStillUnstarted(client, threadId)) return { state: 'rejected' }
    return client.request('turn/receipt', { threadId, clientUserMessageId }, shortRequestMs)
  }

  async checkMessageReceipt(clientUserMessageId: string): Promise<TurnReceipt> {
    const { context, opener } = this.dependencies
    await context.guard()
    if (!context.active) {
      // Generation 0 stands in when no recovery is under way.
      const generation = context.state.recovery?.generation ?? 0
      await opener.reconcileTask({
        turnId: null,
        generation,
        signal: AbortSignal.timeout(reconcileLimitMs),
        action: 'check',
      })
    }
    const receipt = await this.messageReceipt(clientUserMessageId)
    if (receipt.state === 'accepted' || receipt.state === 'rejected') return receipt
    // A message that is not found leaves the undecided receipt as it is. It must not become a
    // rejection, which could lead to sending the message twice.
    return (await this.hasUserMessage(clientUserMessageId)) ? { state: 'accepted' } : receipt
  }

  async hasUserMessage(clientUserMessageId: string): Promise<boolean> {
    const { context, connector } = this.dependencies
    await context.guard()
    const { threadId, items } = context.state
    const isWanted = (item: { type: string; clientId?: string | null }) =>
      item.type === 'userMessage' && item.clientId === clientUserMessageId
    if (!threadId) return false
    if (items.some(isWanted)) return true
    // Taken before the first wait on the runtime, so that a switch to another thread makes the
    // check in the loop throw instead of giving an answer for the wrong one.
    const fence = context.threadScope('会话已切换。')
    const client = await connector.connect()
    if (await this.isStillUnstarted(client, threadId)) return false
    for await (const page of recentItems(client, threadId)) {
      fence.check()
      if (page.some(isWanted)) return true
    }
    return false
  }

  private async isStillUnstarted(client: RuntimeClient, threadId: string): Promise<boolean> {
    const { context } = this.dependencies
    // The ids are compared first, so the runtime is asked only about the thread that is noted as
    // having metadata alone.
    return context.metadataOnlyThread === threadId && confirmUnstartedThread(context, client, threadId)
  }
}

async function* recentItems(client: RuntimeClient, threadId: string): AsyncGenerator<RuntimeItem[]> {
  if ((await readThread(client, threadId)).historyMode === 'legacy') {
    yield (await readWholeThread(client, threadId)).turns?.flatMap(turn => turn.items) ?? []
    return
  }
  let cursor: string | undefined
  for (let page = 0; page < searchedPages; page++) {
    const { data, nextCursor } = await client.request('thread/items/list', {
      threadId,
      limit: 100,
      sortDirection: 'desc',
      cursor,
    })
    yield data.map(({ item }) => item)
    // A cursor that repeats would fetch the same page again. If each answer says `again`, the
    // first page moves on from undefined, the second finds its own cursor and ends the search.
    if (!nextCursor || nextCursor === cursor) return
    cursor = nextCursor
  }
}

/*
 * Keeps the bodies of recalled text messages in memory, keyed by conversation and message, so that
 * they can be looked up until they are removed or pushed out by newer ones.
 */
import type { CollaborationMessage } from '../../../common/collaboration/index.ts'
import { Store } from '../../base/index.ts'

const mostTexts = 100

/** What the user has recalled from this page, to be edited again. It is never stored. */
export class RecallTextMemory extends Store<{ texts: ReadonlyMap<string, string> }> {
  constructor() {
    super({ texts: new Map() })
  }

  remember(conversationId: string, { message_id, message_type, body }: CollaborationMessage): void {
    if (message_type !== 'text' || !body?.trim()) return
    // The last entries are kept, so a 101st text pushes out the oldest.
    this.set({
      texts: new Map([...this.state.texts, [`${conversationId}:${message_id}`, body] as const].slice(-mostTexts)),
    })
  }

  get(conversationId: string, messageId: string): string | undefined {
    return this.state.texts.get(`${conversationId}:${messageId}`)
  }

  remove(conversationId: string, messageId: string): void {
    // Works on a copy, as the map in the state is read-only.
    const texts = new Map(this.state.texts)
    texts.delete(`${conversationId}:${messageId}`)
    this.set({ texts })
  }
}

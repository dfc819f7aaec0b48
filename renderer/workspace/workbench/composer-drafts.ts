import type { WorkbenchView } from '../../../common/workbench/index.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { ComposerDraft, type ComposerDraftDependencies } from './composer-draft.ts'

/** The open session's draft, and those of sessions that were left with text that isn't saved yet. */
export class ComposerDrafts {
  current?: ComposerDraft
  private readonly left = new Map<string, ComposerDraft>()

  constructor(private readonly dependencies: ComposerDraftDependencies) {}

  /** Makes the view's session the current one. What was typed until then stays with the session it was typed in. */
  switchTo({ sessionId, draft }: WorkbenchView): void {
    if (this.current?.dirty) void this.leave(this.current)
    this.current = undefined
    if (sessionId === null) return
    const left = this.left.get(sessionId)
    this.current = left?.dirty ? left : new ComposerDraft(sessionId, draft.text, this.dependencies)
    this.left.delete(sessionId)
    this.current.saveSoon()
  }

  /** The current session goes on under another id. */
  rename(sessionId: string): void {
    if (!this.current || this.current.sessionId === sessionId) return
    this.current.sessionId = sessionId
    this.current.saveSoon()
  }

  async flushAll(): Promise<void> {
    await Promise.all([this.current, ...this.left.values()].map(draft => draft?.flush()))
  }

  private async leave(draft: ComposerDraft): Promise<void> {
    this.left.set(draft.sessionId, draft)
    try {
      await draft.flush()
      this.left.delete(draft.sessionId)
    } catch (error) {
      this.dependencies.onAutosaveFailed(messageOf(error))
    }
  }
}

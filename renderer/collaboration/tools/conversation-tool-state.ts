import { useEffect, useMemo } from 'react'
import { failureText } from '../../../lib/pure/message-of.ts'
import { LatestRun, Store, useStableCallback, useStore } from '../../base/index.ts'
import { collaborationErrorText } from '../service/failures.ts'
import type { LocateRequest } from '../stream/virtual-message-list.tsx'

type Locate = (messageId: string, signal: AbortSignal) => Promise<void>

export const actionErrorText = (error: unknown): string => failureText(error, '操作失败，请重试')

class ToolStore extends Store<{ target?: LocateRequest; locating: boolean; locateError: string }> {
  private readonly locates = new LatestRun(this.signal)
  private revision = 0

  constructor(private readonly bringIn: Locate) {
    super({ locating: false, locateError: '' })
  }

  readonly clearTarget = (): void => {
    this.locates.abort()
    this.set({ target: undefined, locating: false, locateError: '' })
  }

  readonly locate = async (messageId: string): Promise<void> => {
    this.clearTarget()
    this.set({ locating: true })
    try {
      await this.locates.run(
        signal => this.bringIn(messageId, signal),
        () => this.set({ locating: false, target: { messageId, revision: ++this.revision } }),
      )
    } catch (error) {
      this.set({ locating: false, locateError: collaborationErrorText(error, actionErrorText(error)) })
    }
  }
}

/** What the tools of one conversation show, and the message that they have asked the list to go to. */
export function useConversationToolState(scopeKey: string, active: boolean, locate: Locate) {
  const bringIn = useStableCallback(locate)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each conversation has its own.
  const store = useMemo(() => new ToolStore(bringIn), [scopeKey])
  useEffect(() => store.start(), [store])
  useEffect(() => (active ? store.clearTarget : undefined), [store, active])
  return { ...useStore(store), locate: store.locate, clearTarget: store.clearTarget, messageVisible: active }
}

export type ConversationToolState = ReturnType<typeof useConversationToolState>

/*
 * Holds what the tools of one conversation show, and carries out jumps to a message and back. The
 * view and the tools' filters also go to a memory under the conversation's scope key, while the
 * panel, the target and the way back live only in this state. A jump notes where the reader was,
 * switches to the messages, has the chat locate the message, and then publishes a target for the
 * list.
 */
import type { ReadingPosition } from '../../../common/collaboration/index.ts'
import { LatestRun, Store } from '../../base/index.ts'
import type { ConversationStore } from '../conversation/conversation-store.ts'
import { actionErrorText, failedActionText } from '../service/failures.ts'
import type { ConversationTool } from '../service/tool-pages.ts'
import type { LocateRequest } from '../stream/virtual-message-list.tsx'
import type { ConversationToolFilter } from './results/tool-filter.ts'
import type { MainView, ToolMemory } from './tool-memory.ts'

export type ToolPanelName = 'search' | 'message-pins' | 'settings'

interface ToolStateDependencies {
  scopeKey: string
  memory: ToolMemory
  chat: Pick<ConversationStore, 'following' | 'locateMessage' | 'jumpToLatest'>
  /** The stream's top row. */
  readAnchor: () => ReadingPosition['anchor']
}

/** By a message and not by pixels: a jump loads other messages above the reader's. */
interface ReturnPosition {
  view: MainView
  /** Absent at the newest message. */
  anchor?: ReadingPosition['anchor']
}

interface ToolState {
  view: MainView
  panel?: ToolPanelName
  /** A drawer covers the stream. */
  obscured: boolean
  target?: LocateRequest
  locating: boolean
  locateError: string
  /** Where the user was before the first jump. */
  returnTo?: ReturnPosition
}

/** What the tools of one conversation show, and the message that they have asked the list to go to. */
export class ConversationToolState extends Store<ToolState> {
  private readonly locates = new LatestRun(this.signal)
  /**
   * Goes up with each target published, so two jumps to the same message still give two different
   * requests.
   */
  private revision = 0

  constructor(private readonly dependencies: ToolStateDependencies) {
    // Read from the parameter, because `this` can't be used before `super`.
    const { view } = dependencies.memory.read(dependencies.scopeKey)
    super({ view, obscured: false, locating: false, locateError: '' })
  }

  filterOf(tool: ConversationTool): ConversationToolFilter {
    return this.dependencies.memory.read(this.dependencies.scopeKey)[tool]
  }

  /**
   * Goes to the memory alone. This store's state stays as it was, so typing in a filter doesn't
   * redraw those who watch it.
   */
  keepFilter(tool: ConversationTool, filter: ConversationToolFilter): void {
    this.dependencies.memory.update(this.dependencies.scopeKey, { [tool]: filter })
  }

  /**
   * Changing the view also calls off a jump under way, which might otherwise set its target after
   * the user has moved on.
   */
  setView(view: MainView): void {
    this.clearTarget()
    this.dependencies.memory.update(this.dependencies.scopeKey, { view })
    this.set({ view })
  }

  setPanel(panel: ToolPanelName | undefined): void {
    this.set({ panel })
  }

  setObscured(obscured: boolean): void {
    this.set({ obscured })
  }

  clearTarget(): void {
    this.locates.abort()
    this.set({ target: undefined, locating: false, locateError: '' })
  }

  /** The pane has been hidden. */
  leave(): void {
    // The view and the filters survive in memory; the panel and the way back don't.
    this.clearTarget()
    this.set({ panel: undefined, returnTo: undefined })
  }

  locate(messageId: string): Promise<void> {
    const { chat, readAnchor } = this.dependencies
    const { view, returnTo } = this.state
    // Must come before the view changes, while the old view and the top row can still be read. An
    // earlier position wins: who reads at message 40 and jumps to 10 and then to 5 still goes back
    // to 40.
    this.set({ returnTo: returnTo ?? { view, anchor: chat.following ? undefined : readAnchor() } })
    this.setView('messages')
    return this.goTo({ messageId })
  }

  async returnToReading(): Promise<void> {
    // Copied out before it is cleared, so that the next jump notes a new position.
    const { view = 'messages', anchor } = this.state.returnTo ?? {}
    this.set({ returnTo: undefined })
    this.setView(view)
    // Without an anchor the reader was following the newest message, and goes back to whichever is
    // newest now.
    if (anchor) await this.goTo({ messageId: anchor.id, offset: anchor.offset })
    else this.dependencies.chat.jumpToLatest()
  }

  private async goTo(place: Omit<LocateRequest, 'revision'>): Promise<void> {
    // Has to follow `setView`, whose `clearTarget` would reset the flag.
    this.set({ locating: true })
    try {
      await this.locates.run(
        signal => this.dependencies.chat.locateMessage(place.messageId, signal),
        () => this.set({ locating: false, target: { ...place, revision: ++this.revision } }),
      )
    } catch (error) {
      this.set({ locating: false, locateError: failedActionText(error, actionErrorText(error)) })
    }
  }
}

import type { DesktopNotice } from '../../../common/account/index.ts'
import { Store } from '../store/index.ts'

/** Asks the workspace page for one thing. A `projectKey` alone opens that project in the project manager. */
export interface WorkspaceRequest {
  /** New for each request, which is handled once. */
  id: string
  projectKey?: string
  /** In that project: a session to open, a new session, or its files. `archived` is null if either will do. */
  session?: { id: string; archived?: boolean | null }
  newTopic?: true
  files?: true
  /** Starts a new project. */
  create?: true
  recycle?: true
  computers?: true
}

/** What a navigation asks of the page it opens. */
export interface RouteState {
  workspaceRequest?: WorkspaceRequest
  /** The time of the wish to see the running tasks: each wish differs from the last. */
  desktopTaskStatus?: number
  desktopConversation?: DesktopNotice
  desktopNonce?: number
  feedbackRequestId?: string
  /** The attempt that a retry goes on with. */
  feedbackOperationId?: string
  /** Where a sign-in leads. */
  returnTo?: string
  /** Another value empties the registration form for the next test run. */
  qaRunId?: string
}

export interface RouteLocation {
  pathname: string
  /** With its question mark, or empty. */
  search: string
  state?: RouteState
}

export interface NavigateOptions {
  replace?: boolean
  state?: RouteState
}

const longestHistory = 100

/** The place in the window. The page's address never changes. */
export class MemoryRouter extends Store<{ location: RouteLocation }> {
  private entries: RouteLocation[]

  constructor(firstPath: string) {
    const location = toLocation(firstPath)
    super({ location })
    this.entries = [location]
  }

  /** Opens a path, or moves that many entries through the history. */
  navigate(target: string | number, { replace, state }: NavigateOptions = {}): void {
    const index = this.entries.indexOf(this.state.location)
    if (typeof target === 'number') {
      const location = this.entries[index + target]
      if (location) this.set({ location })
      return
    }
    const location = toLocation(target, state)
    this.entries = replace
      ? this.entries.with(index, location)
      : [...this.entries.slice(0, index + 1), location].slice(-longestHistory)
    this.set({ location })
  }
}

function toLocation(path: string, state?: RouteState): RouteLocation {
  const [, pathname = '', search = ''] = /^([^?#]*)(\?[^#]*)?/.exec(path) ?? []
  return { pathname, search, state }
}

import type { RemoteSessionSnapshot } from '../../../common/remote/index.ts'
import { type CloudReadTicket, keepUnchanged, LatestRun, Store } from '../../base/index.ts'
import { CloudComputerClient, type CloudSessionTarget, type CloudWorkspace, cloudErrorText } from '../client/index.ts'
import { runOf } from './item-run.ts'
import { type Seen, seenIn } from './read-receipts.ts'
import { readRepeatedly } from './read-repeatedly.ts'
import type { SessionHistory } from './session-history.ts'

export type CloudSessionSnapshot = Partial<RemoteSessionSnapshot>

interface RefreshState {
  /** Absent until the session has been read. */
  snapshot?: CloudSessionSnapshot
  seen: Seen
  error: string
}

interface RefreshDependencies {
  revision: number
  target: CloudSessionTarget
  history: SessionHistory
  readTicket: () => CloudReadTicket | undefined
  onWorkspace: (workspace: CloudWorkspace) => void
  /** The service may answer with an older page while the computer is slow. */
  onSnapshot: (snapshot: CloudSessionSnapshot, isCurrent: boolean) => void
}

/** Reads the computer's workspace and one session's newest page, again and again. A failure keeps what is shown. */
export class SessionRefresh extends Store<RefreshState> {
  private readonly runs = new LatestRun(this.signal)

  constructor(private readonly dependencies: RefreshDependencies) {
    super({ seen: {}, error: '' })
  }

  protected override onStart(): void {
    this.restart()
  }

  /** What is on its way may be from before a change, and is dropped. */
  restart(): void {
    this.set({ error: '' })
    readRepeatedly(this.runs, {
      pass: signal => this.pass(signal),
      onFailure: failure => this.set({ error: cloudErrorText(failure) }),
      pauseMs: { visible: 2000, hidden: 8000 },
    })
  }

  private async pass(signal: AbortSignal): Promise<void> {
    const { revision, target, history, readTicket, onWorkspace, onSnapshot } = this.dependencies
    const { computerId, sessionId } = target
    const client = new CloudComputerClient(revision, signal)
    const ticket = readTicket()
    const [workspace, read] = await Promise.all([
      client.workspace(computerId),
      sessionId ? client.read(computerId, sessionId) : undefined,
    ])
    signal.throwIfAborted()
    onWorkspace(workspace)
    if (!sessionId || !read?.updated_at) return this.set({ error: '' })
    if (read.snapshot.unavailable) return this.set({ error: '当前会话暂时无法加载，已保留页面内容，请稍后重试。' })

    const newest = await history.reachBack(runOf(read.snapshot), signal)
    signal.throwIfAborted()
    history.takeNewest(newest)
    const seen = seenIn({ workspace, read, sessionId, ticket })
    this.set(keepUnchanged(this.state, { snapshot: read.snapshot, seen, error: '' }))
    onSnapshot(read.snapshot, !read.pending)
  }
}

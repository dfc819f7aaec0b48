/*
 * Keeps one project's list of sessions up to date while someone follows it. Workbench changes are
 * gathered by a short timer before they lead to a read, and a phase keeps two reads from running
 * side by side. A change that comes during a read is remembered and leads to another one.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { SessionRow } from '../../../common/workbench/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop, Store } from '../../base/index.ts'

const pauseMs = 500

/** The pinned and the latest sessions of one project. They stay listed while another page is shown. */
export class RecentSessionsStore extends Store<{ sessions: SessionRow[]; error: string }> {
  private cancelPause?: () => void
  /**
   * `outdated` means that a read is running and another was asked for meanwhile.
   */
  private phase: 'idle' | 'reading' | 'outdated' = 'idle'

  /**
   * Without a project id `reload` returns at once, and the list stays empty.
   */
  constructor(
    private readonly desktop: DesktopApi,
    private readonly projectId: string | null,
  ) {
    super({ sessions: [], error: '' })
  }

  /** Reads them now and after each change, until the returned function is called. */
  follow(): Unsubscribe {
    const stopListening = this.desktop.onWorkbench(() => this.reloadSoon())
    void this.reload()
    return () => {
      stopListening()
      this.cancelPause?.()
    }
  }

  dismissError(): void {
    this.set({ error: '' })
  }

  async reload(): Promise<void> {
    const { desktop, projectId } = this
    if (!projectId) return
    if (this.phase !== 'idle') {
      this.phase = 'outdated'
      return
    }
    this.phase = 'reading'
    const result = await askDesktop(
      () => desktop.workbench({ kind: 'homeRecent', projectId }),
      '最近会话暂时无法读取。',
    )
    if (result.ok) this.set({ sessions: result.value.sessions.filter(row => row.projectId === projectId), error: '' })
    else this.set({ sessions: [], error: result.message })
    // However many requests came during the read, one more follows. It waits for the timer, so the
    // phase is idle again by then.
    if (this.phase !== 'reading') this.reloadSoon()
    this.phase = 'idle'
  }

  private reloadSoon(): void {
    // Each change starts the pause afresh: changes at 0 and 300 ms lead to one read at 800 ms.
    this.cancelPause?.()
    this.cancelPause = this.timers.after(pauseMs, () => void this.reload())
  }
}

import type { AppSnapshot } from '../../common/app-snapshot.ts'
import type { BridgeResult } from '../../common/bridge/index.ts'

/** What the root hands to every page. */
export interface PageProps {
  snapshot: AppSnapshot
  /** An action of the root runs, such as signing out. */
  busy: boolean
  /** The rail's place for the project sidebar. */
  sidebarHost?: Element | null
  /** Whether the user has put a ready update off. It outlasts the page that asks. */
  updateDeferred: boolean
  deferUpdate: (deferred: boolean) => void
  /** Asks the leave guards first, and shows a failure above the page. */
  runDesktopAction: (action: () => Promise<BridgeResult<unknown>>) => Promise<void>
}

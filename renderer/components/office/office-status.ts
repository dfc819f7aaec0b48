/*
 * Binds the general status follower to the desktop's Office calls, so the prompt and the toast
 * treat pushes and answers alike.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { ComponentStatus } from '../../../common/components/index.ts'
import { followStatus } from '../follow-status.ts'

export function followOfficeStatus(desktop: DesktopApi, follow: (status: ComponentStatus) => void): () => void {
  return followStatus({ ask: desktop.officeComponent, subscribe: desktop.onOfficeComponent }, follow)
}

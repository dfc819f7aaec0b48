import { keepUnchanged, type ScrollPositions } from '../../base/index.ts'
import { type DriveView, readDriveView, writeDriveView } from './drive-view.ts'

/** The stored view of one account revision. It is written when something in it has changed. */
export class ViewMemory {
  private current: DriveView

  constructor(private readonly accountRevision: number) {
    this.current = readDriveView(accountRevision)
  }

  get view(): DriveView {
    return this.current
  }

  remember(patch: Partial<DriveView>): void {
    const next = keepUnchanged(this.current, { ...this.current, ...patch })
    if (next === this.current) return
    this.current = next
    writeDriveView(this.accountRevision, next)
  }

  rememberScroll(key: string, position: ScrollPositions[string]): void {
    this.remember({ scroll: { ...this.current.scroll, [key]: position } })
  }
}

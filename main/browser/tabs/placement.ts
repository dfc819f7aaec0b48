import type { BrowserArea } from '../../../common/browser/index.ts'
import type { Bounds, Guest, Size } from '../../../shell/index.ts'
import type { BrowserTask } from './browser-task.ts'

interface PlacementDependencies {
  contentSize(): Size
  /** A question of a website stands where the page would. */
  isAsking(task: BrowserTask): boolean
}

/** Lays the page of the visible task's active tab over the window's web area, and hides every other. */
export class Placement {
  private view: { task: BrowserTask; area: BrowserArea; obscured: boolean } | undefined
  private shown: Guest | undefined
  private readonly lastBounds = new WeakMap<Guest, Bounds>()

  constructor(private readonly dependencies: PlacementDependencies) {}

  present(task: BrowserTask, area: BrowserArea, obscured: boolean): void {
    this.view = { task, area, obscured }
    this.position()
  }

  withdraw(task: BrowserTask): void {
    if (this.view?.task === task) this.view = undefined
    this.position()
  }

  /** Nothing for a page that was never shown. */
  boundsOf(guest: Guest): Bounds | undefined {
    return this.lastBounds.get(guest)
  }

  isPresented(task: BrowserTask): boolean {
    return this.view?.task === task
  }

  /** Whether the user sees the task's web area, with nothing over it. */
  isDisplayed(task: BrowserTask): boolean {
    return this.view?.task === task && !this.view.obscured && !this.dependencies.isAsking(task)
  }

  position(): void {
    const { view } = this
    const bounds = view && this.isDisplayed(view.task) ? fitInto(view.area, this.dependencies.contentSize()) : undefined
    const guest = bounds && view?.task.activeTab?.guest
    if (bounds && guest) {
      guest.setBounds(bounds)
      this.lastBounds.set(guest, bounds)
    }
    if (guest === this.shown) return
    // A hidden page keeps its size, and with it its layout and scroll.
    guest?.setVisible(true)
    this.shown?.setVisible(false)
    this.shown = guest
  }
}

function fitInto(area: BrowserArea, window: Size): Bounds | undefined {
  const x = Math.round(area.x)
  const y = Math.round(area.y)
  const width = Math.min(window.width - x, Math.round(area.width))
  const height = Math.min(window.height - y, Math.round(area.height))
  return width > 0 && height > 0 ? { x, y, width, height } : undefined
}

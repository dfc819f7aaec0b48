/*
 * Plays the desktop's menus, tray icon and notifications as plain objects in memory that a test
 * reads and drives. The tray and the pop-up menu share one base, which holds the current items and
 * plays a click by label, so whoever replaces the items also changes what the next choice can
 * reach. A pop-up menu settles its `closed` promise once something is chosen or it is closed, and
 * a notification emits its own closing.
 */
import { Emitter } from '../../lib/pure/emitter.ts'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import type {
  Bitmap,
  MenuItem,
  NotificationEvents,
  NotificationOptions,
  OpenMenu,
  Point,
  ShownNotification,
  Size,
  Tray,
  TrayEvents,
} from '../index.ts'

export function blankBitmap({ width, height }: Size): Bitmap {
  // Four bytes for each pixel, all zero: a size of 2 by 3 gives 24.
  return { width, height, pixels: new Uint8Array(width * height * 4) }
}

class FakeMenu {
  items: readonly MenuItem[] = []

  /** A separator stands as `-`. */
  get labels(): string[] {
    return this.items.map(item => (item === 'separator' ? '-' : item.label))
  }

  /** Takes several labels to reach into submenus. */
  choose(...labels: string[]): void {
    let items = this.items
    for (const label of labels) {
      const entry = items.filter(item => item !== 'separator').find(item => item.label === label)
      if (!entry || entry.enabled === false) throw new Error(`The menu offers no "${label}"`)
      // Without a submenu the list becomes empty, so a further label throws. Each entry on the
      // path is clicked as it is passed, parents included, before the next label is looked up.
      items = entry.submenu ?? []
      entry.click?.()
    }
  }
}

export class FakePopupMenu extends FakeMenu implements OpenMenu {
  private readonly end = deferred()
  readonly closed = this.end.promise
  isOpen = true

  constructor(
    items: readonly MenuItem[],
    readonly at: Point,
  ) {
    super()
    this.items = items
  }

  update(items: readonly MenuItem[]): void {
    this.items = items
  }

  override choose(...labels: string[]): void {
    // When a label isn't offered this throws, and the menu stays open.
    super.choose(...labels)
    this.close()
  }

  close(): void {
    this.isOpen = false
    this.end.resolve()
  }
}

export class FakeTray extends FakeMenu implements Tray {
  readonly events = new Emitter<TrayEvents>()
  toolTip = ''
  title = ''
  private destroyed = false

  constructor(public image: Bitmap) {
    super()
  }

  setImage(icon: Bitmap): void {
    this.image = icon
  }

  setToolTip(text: string): void {
    this.toolTip = text
  }

  setTitle(text: string): void {
    this.title = text
  }

  setMenu(items: readonly MenuItem[]): void {
    this.items = items
  }

  destroy(): void {
    this.destroyed = true
  }

  isDestroyed(): boolean {
    return this.destroyed
  }
}

export class FakeNotification implements ShownNotification {
  readonly events = new Emitter<NotificationEvents>()
  isOpen = true

  constructor(readonly options: NotificationOptions) {}

  close(): void {
    // A second call emits nothing. The flag falls before the event, so a listener already finds
    // the notification closed.
    if (!this.isOpen) return
    this.isOpen = false
    this.events.emit('close')
  }
}

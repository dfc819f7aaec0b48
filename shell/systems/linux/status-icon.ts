/*
 * Puts an icon into the desktop's tray by offering an object on a bus connection and registering
 * that connection's name with the tray's watcher. The desktop then reads the picture, tip and menu
 * from the object and calls `Activate` on a click. Setters store the new value and signal the
 * change. The connection belongs to the icon, and closing it is what ends the icon for good.
 */
import { Emitter } from '../../../lib/pure/emitter.ts'
import { mapPixels, toRgba } from '../../desktop/pixels.ts'
import type { Tray, TrayEvents } from '../../interface/desktop.ts'
import type { Bitmap } from '../../interface/images.ts'
import type { MenuItem } from '../../interface/menus.ts'
import type { Bus } from './dbus/bus.ts'
import { propertyMethods } from './dbus/properties.ts'
import { Variant } from './dbus/types.ts'
import { menuObject, StatusMenu } from './status-menu.ts'

const item = { path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' }
const watcher = {
  service: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
}

/** An icon in the tray of any desktop that takes status notifier items. */
export class StatusIcon implements Tray {
  readonly events = new Emitter<TrayEvents>()
  private readonly menu: StatusMenu
  private toolTip = ''
  /**
   * Follows the latest registration, so it can turn false when the panel goes and true again with
   * the next one.
   */
  private isShown = false

  private constructor(
    private readonly bus: Bus,
    private readonly name: string,
    private icon: Bitmap,
  ) {
    this.menu = new StatusMenu(bus)
    bus.offer(item.path, {
      ...propertyMethods(() => this.properties()),
      Activate: () => void this.events.emit('click'),
    })
    // When the connection is lost from outside, the icon must count as destroyed too.
    bus.events.on('closed', () => this.destroy())
  }

  /** Takes the connection over. Returns nothing where the desktop has no tray. */
  static async show(bus: Bus, name: string, icon: Bitmap): Promise<StatusIcon | undefined> {
    const tray = new StatusIcon(bus, name, icon)
    // A panel that restarts has forgotten its icons.
    await bus.watchService(watcher.service, () => void tray.register())
    // Comes after the watch is set up, so a watcher that appears in between isn't missed.
    await tray.register()
    if (tray.isShown) return tray
    tray.destroy()
    return undefined
  }

  setImage(icon: Bitmap): void {
    this.icon = icon
    // The signal carries no picture. The desktop asks for the properties again, so the field has
    // to be set first.
    this.bus.signal(item, 'NewIcon')
  }

  setToolTip(text: string): void {
    this.toolTip = text
    this.bus.signal(item, 'NewToolTip')
  }

  /** Status notifier items have no text beside them. */
  setTitle(): void {}

  setMenu(items: readonly MenuItem[]): void {
    this.menu.set(items)
  }

  destroy(): void {
    this.isShown = false
    this.bus.close()
  }

  isDestroyed(): boolean {
    return !this.isShown
  }

  private async register(): Promise<void> {
    // A failure becomes false instead of an error, because the watch above starts this without
    // awaiting it.
    this.isShown = await this.bus.call(watcher, 'RegisterStatusNotifierItem', 's', [this.bus.name]).then(
      () => true,
      () => false,
    )
  }

  private properties(): Record<string, Variant> {
    // The item's pixels lead with alpha: an opaque red of 255, 0, 0, 255 becomes 255, 255, 0, 0.
    const argb = mapPixels(toRgba(this.icon), (red, green, blue, alpha) => [alpha, red, green, blue])
    return {
      Category: new Variant('s', 'ApplicationStatus'),
      Id: new Variant('s', this.name),
      Title: new Variant('s', this.name),
      Status: new Variant('s', 'Active'),
      IconName: new Variant('s', ''),
      IconPixmap: new Variant('a(iiay)', [[this.icon.width, this.icon.height, argb]]),
      ToolTip: new Variant('(sa(iiay)ss)', ['', [], this.toolTip, '']),
      ItemIsMenu: new Variant('b', false),
      Menu: new Variant('o', menuObject.path),
    }
  }
}

import { numberMenu } from '../../desktop/menu-rows.ts'
import type { MenuItem } from '../../interface/menus.ts'
import type { MenuRow } from '../../wire/window-helper.ts'
import type { Bus } from './dbus/bus.ts'
import { propertyMethods } from './dbus/properties.ts'
import { Variant } from './dbus/types.ts'

export const menuObject = { path: '/Menu', interface: 'com.canonical.dbusmenu' }
const layout = '(ia{sv}av)'
/** Separators need ids too, and get theirs far above those of the entries. */
const firstSeparatorId = 100_000

interface MenuNode {
  id: number
  properties: Record<string, Variant>
  children: MenuNode[]
}

/** The tray icon's menu, which the desktop reads over the bus and draws itself. */
export class StatusMenu {
  private menu = numberMenu([])
  private nodes = treeOf([])
  private revision = 1

  constructor(private readonly bus: Bus) {
    bus.offer(menuObject.path, {
      ...propertyMethods(() => ({ Version: new Variant('u', 3), Status: new Variant('s', 'normal') })),
      GetLayout: ([id]) => [`u${layout}`, this.revision, layoutOf(this.nodeOf(id))],
      GetGroupProperties: ([ids]) => {
        const wanted =
          Array.isArray(ids) && ids.length > 0 ? this.nodes.filter(({ id }) => ids.includes(id)) : this.nodes
        return ['a(ia{sv})', wanted.map(({ id, properties }) => [id, properties])]
      },
      AboutToShow: () => ['b', false],
      Event: event => void this.hear(event),
      EventGroup: ([events]) => {
        for (const event of events as unknown[][]) this.hear(event)
        return ['ai', []]
      },
    })
  }

  set(items: readonly MenuItem[]): void {
    this.menu = numberMenu(items)
    this.nodes = treeOf(this.menu.rows)
    this.bus.signal(menuObject, 'LayoutUpdated', 'ui', [++this.revision, 0])
    // Some desktops keep what they know of an id through a new layout.
    const properties = this.nodes.map(node => [node.id, node.properties])
    this.bus.signal(menuObject, 'ItemsPropertiesUpdated', 'a(ia{sv})a(ias)', [properties, []])
  }

  private hear([id, name]: unknown[]): void {
    if (name === 'clicked') this.menu.choose(Number(id))
  }

  private nodeOf(id: unknown): MenuNode {
    const node = this.nodes.find(node => node.id === id)
    if (!node) throw new Error(`There is no menu item ${id}`)
    return node
  }
}

/** Every node of the menu; its root has the id 0. */
function treeOf(rows: MenuRow[]): MenuNode[] {
  const nodes: MenuNode[] = []
  const add = (row: MenuRow): MenuNode => {
    const node =
      row === 'separator'
        ? { id: firstSeparatorId + nodes.length, properties: { type: new Variant('s', row) }, children: [] }
        : { id: row.id, properties: propertiesOf(row), children: row.submenu?.map(add) ?? [] }
    nodes.push(node)
    return node
  }
  add({ id: 0, label: '', enabled: true, submenu: rows })
  return nodes
}

function propertiesOf({ label, enabled, submenu }: Exclude<MenuRow, 'separator'>): Record<string, Variant> {
  return {
    // A single underscore would mark the next letter as the entry's key.
    label: new Variant('s', label.replaceAll('_', '__')),
    enabled: new Variant('b', enabled),
    'children-display': new Variant('s', submenu ? 'submenu' : ''),
  }
}

function layoutOf({ id, properties, children }: MenuNode): unknown[] {
  return [id, properties, children.map(child => new Variant(layout, layoutOf(child)))]
}

import { vi } from 'vitest'
import type { Bus } from '../../../shell/systems/linux/dbus/bus.ts'
import { Variant } from '../../../shell/systems/linux/dbus/types.ts'
import { playService } from '../../../shell/systems/linux/desktop-service.fixture.ts'

type MenuNode = [id: number, properties: { label?: string }, children: MenuNode[]]

/** Plays the desktop's panel, in which programs put their tray icons. It needs a virtual desktop with a bus. */
export async function playPanel(env: NodeJS.ProcessEnv) {
  const items: string[] = []
  const bus = await playService(env, 'org.kde.StatusNotifierWatcher')
  bus.offer('/StatusNotifierWatcher', { RegisterStatusNotifierItem: ([name]) => void items.push(String(name)) })
  return { bus, items }
}

/** Waits for the newest icon in the panel, and lets a test use it as a person would. */
export async function findTrayIcon({ bus, items }: { bus: Bus; items: string[] }) {
  const service = await vi.waitUntil(() => items.at(-1), 40_000)
  const icon = { service, path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' }
  const menu = { service, path: '/Menu', interface: 'com.canonical.dbusmenu' }

  async function findEntry(label: string) {
    const [, root] = await bus.call(menu, 'GetLayout', 'iias', [0, -1, []])
    const [, , entries] = root as MenuNode
    return entries.find(([, properties]) => properties.label === label)
  }

  await vi.waitUntil(() => findEntry('退出 Virelo'), 40_000)
  return {
    click: () => bus.call(icon, 'Activate', 'ii', [0, 0]),
    offers: async (label: string) => (await findEntry(label)) !== undefined,
    async choose(label: string) {
      const entry = await findEntry(label)
      if (!entry) throw new Error(`The tray's menu has no entry "${label}"`)
      await bus.call(menu, 'Event', 'isvu', [entry[0], 'clicked', new Variant('i', 0), 0])
    },
  }
}

import type { PowerEvent } from '../operating-system.ts'
import type { Bus } from './dbus/bus.ts'

const LOGIN_MANAGER = { service: 'org.freedesktop.login1', interface: 'org.freedesktop.login1.Manager' }
const SCREEN_SAVERS = ['org.freedesktop.ScreenSaver', 'org.gnome.ScreenSaver']

export async function watchLoginManager(systemBus: Bus, tell: (event: PowerEvent) => void): Promise<void> {
  await systemBus.listen(LOGIN_MANAGER, 'PrepareForSleep', ([before]) => tell(before ? 'suspend' : 'resume'))
  await systemBus.listen(LOGIN_MANAGER, 'PrepareForShutdown', ([before]) => before && tell('shutdown'))
}

export async function watchScreenSaver(sessionBus: Bus, tell: (event: PowerEvent) => void): Promise<void> {
  for (const service of SCREEN_SAVERS) {
    await sessionBus.listen({ service, interface: service }, 'ActiveChanged', ([active]) =>
      tell(active ? 'lock-screen' : 'unlock-screen'),
    )
  }
}

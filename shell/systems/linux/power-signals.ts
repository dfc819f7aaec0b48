/*
 * Turns bus signals about sleep, shutdown and the screen lock into power events, and passes each
 * to `tell` as it arrives.
 */
import type { PowerEvent } from '../operating-system.ts'
import type { Bus } from './dbus/bus.ts'

const loginManager = { service: 'org.freedesktop.login1', interface: 'org.freedesktop.login1.Manager' }
const screenSavers = ['org.freedesktop.ScreenSaver', 'org.gnome.ScreenSaver']

export async function watchLoginManager(systemBus: Bus, tell: (event: PowerEvent) => void): Promise<void> {
  await systemBus.listen(loginManager, 'PrepareForSleep', ([before]) => tell(before ? 'suspend' : 'resume'))
  // Only true counts here: false means no shutdown is coming, and there is no event for that.
  await systemBus.listen(loginManager, 'PrepareForShutdown', ([before]) => before && tell('shutdown'))
}

export async function watchScreenSaver(sessionBus: Bus, tell: (event: PowerEvent) => void): Promise<void> {
  for (const service of screenSavers) {
    await sessionBus.listen({ service, interface: service }, 'ActiveChanged', ([active]) =>
      tell(active ? 'lock-screen' : 'unlock-screen'),
    )
  }
}

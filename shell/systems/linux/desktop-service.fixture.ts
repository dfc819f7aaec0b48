import { onTestFinished } from 'vitest'
import { Bus, daemon } from './dbus/bus.ts'

/** A connection that plays one of the desktop's services for the running test. */
export async function playService(env: NodeJS.ProcessEnv, service: string): Promise<Bus> {
  const bus = await Bus.connect(env.DBUS_SESSION_BUS_ADDRESS ?? '')
  onTestFinished(() => bus.close())
  const allowAndReplace = 3
  await bus.call(daemon, 'RequestName', 'su', [service, allowAndReplace])
  return bus
}

import type { TextMessage } from './account/phone-codes.ts'
import type { Effect } from './effects.ts'
import type { TrafficWatcher } from './http/http-server.ts'
import type { GatewayWatcher } from './model/gateway.ts'

/** Whoever runs the services and wants to know what goes on in them: the console, or a test. */
export interface Watcher extends TrafficWatcher, GatewayWatcher {
  textMessage(message: TextMessage): void
  /** The tables have changed, so the old data now lies in this folder. */
  dataPutAside?(folder: string): void
  /** A cloud computer has ended without being asked to. */
  computerFailed?(name: string, complaints: string): void
  effect?(effect: Effect): void
}

import type { TextMessage } from './account/phone-codes.ts'
import type { Effect } from './ground.ts'
import type { TrafficWatcher } from './http/http-server.ts'
import type { GatewayWatcher } from './model/gateway.ts'

/** Whoever runs the services and wants to know what goes on in them: the console, or a test. */
export interface Watcher extends TrafficWatcher, GatewayWatcher {
  textMessage(message: TextMessage): void
  effect?(effect: Effect): void
}

import type { TextMessage } from './account/phone-codes.ts'
import type { Effect } from './ground.ts'
import type { TrafficWatcher } from './http/http-server.ts'

/** Whoever runs the services and wants to know what goes on in them: the console, or a test. */
export interface Watcher extends TrafficWatcher {
  textMessage(message: TextMessage): void
  effect?(effect: Effect): void
}

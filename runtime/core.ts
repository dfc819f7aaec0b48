/*
 * Gathers the shared services in one type, so that a function can take them as a single argument.
 * It holds declarations only and does nothing at run time.
 */
import type { Clock } from '../lib/pure/clock.ts'
import type { RuntimeConfig } from './config/config.ts'
import type { Extension, Log } from './extension.ts'
import type { ModelClient } from './model/model-client.ts'
import type { Store } from './store/store.ts'
import type { Connection } from './wire/connection.ts'

/** What every part of the core stands on. */
export interface Core {
  config: RuntimeConfig
  clock: Clock
  log: Log
  connection: Connection
  store: Store
  modelClient: ModelClient
  extensions: readonly Extension[]
}

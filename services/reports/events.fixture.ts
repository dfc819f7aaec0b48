/*
 * Builds valid events for tests, with fresh ids so that two of them aren't taken for the same one.
 */
import { randomUUID } from 'node:crypto'

export const anEvent = () => ({ event_id: randomUUID(), app_version: '0.1.0', occurred_at: new Date().toISOString() })

/**
 * `changes` comes last, so it can replace or add a member. A given `attributes` replaces the whole
 * object.
 */
export const anObservation = (changes: object = {}) => ({
  ...anEvent(),
  event_name: 'auth.result',
  schema_version: 2,
  schema_revision: 1,
  level: 'info',
  category: 'diagnostic',
  result: 'success',
  process: 'main',
  attributes: { endpoint: '/api/auth/me', attempt: 0 },
  monotonic_ms: 5,
  sequence: 1,
  installation_id: randomUUID(),
  app_session_id: randomUUID(),
  traffic_class: 'user',
  platform: 'linux',
  arch: 'x64',
  build_id: 'unknown-linux-x64',
  sampling_probability: 1,
  occurrence_count: 1,
  ...changes,
})

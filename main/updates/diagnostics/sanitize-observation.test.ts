/*
 * Checks that sanitizing leaves nothing but known names with values of the right form. The tables
 * go from whole events to single attributes, then to the fields beside them.
 */
import { expect, test } from 'vitest'
import { sanitizeObservation } from './sanitize-observation.ts'

// `constructor` exists on every plain object, so this also shows that inherited names don't count
// as events.
test('an unknown event is dropped, and a known one keeps only what the catalogue names', () => {
  expect(sanitizeObservation({ event_name: 'constructor' })).toBeUndefined()
  const event = { event_name: 'client.error', message: '小鼠', attributes: { module: 'ui', path: 'weights.csv' } }
  expect(sanitizeObservation(event)).toEqual({
    event_name: 'client.error',
    level: 'info',
    category: 'diagnostic',
    result: 'unknown',
    process: 'main',
    attributes: { module: 'ui' },
  })
})

// Each row has values that stay, then values that go. Some sit just past a limit: 86 times `/v1`
// is 258 characters where 256 are allowed, and 129 is one above 128.
test.each([
  ['network.request.result', 'http_status', [0, 599], [600, -1, '200']],
  ['network.request.result', 'attempt', [0, 3], [-1, 1.5]],
  ['network.request.result', 'account_changed', [true, false], ['true', 1]],
  ['network.request.result', 'endpoint', ['/v1/drive/nodes/:id'], ['/v1/drive/mice', '/v1'.repeat(86), '']],
  ['runtime.exit', 'exit_code', [-128, 137], [-129]],
  ['preview.ready', 'file_type', ['pdf'], ['weights.csv']],
  ['client.error', 'stage', ['a.b:c-d_e'], ['two words', '/home/li', '小鼠', 'x'.repeat(129), 7]],
])('%s: %s', (event_name, name, kept, dropped) => {
  const left = (value: string | number | boolean) =>
    sanitizeObservation({ event_name, attributes: { [name]: value } })?.attributes[name]
  expect([...kept, ...dropped].map(left)).toEqual([...kept, ...dropped.map(() => undefined)])
})

// A malformed error code also costs the event its level `error`, and an identifier of zeros alone
// is dropped.
test.each([
  [
    { level: 'error', error_code: 'DISK_FULL' },
    { level: 'error', error_code: 'DISK_FULL' },
  ],
  [{ level: 'error', error_code: 'no such file' }, { level: 'info' }],
  [{ duration_ms: 12.6, trace_id: '0'.repeat(32) }, { duration_ms: 13 }],
  [{ duration_ms: -1, span_id: 'a'.repeat(16), request_id: 'short' }, { span_id: 'a'.repeat(16) }],
] as const)('%j leaves %j', (given, left) => {
  // The defaults come from a bare event, so each row names only what its fields add.
  const bare = sanitizeObservation({ event_name: 'app.start' })
  expect(sanitizeObservation({ event_name: 'app.start', ...given })).toEqual({ ...bare, ...left })
})

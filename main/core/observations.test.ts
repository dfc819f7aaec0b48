/*
 * Replaces the sink and the reader of the owner to see what reaches them, and checks the ids that
 * are derived from facts.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createTraceContext, deterministicEventId, recordObservation, setObservationSink } from './observations.ts'

// Both are module state and would otherwise carry over into the next test.
afterEach(() => setObservationSink(undefined, () => ''))

test('a trace records under the ids of its headers, for the owner it began with', () => {
  const sink = vi.fn()
  let owner = 'first'
  setObservationSink(sink, () => owner)
  const { headers, context, record } = createTraceContext('request-1')
  // The trace read its owner when it was created, so this change must not reach it.
  owner = 'second'

  // The trace's own context is spread over the event, so `request-1` replaces this id.
  record({ event_name: 'network.request.result', request_id: 'overruled' })

  expect(headers.traceparent).toMatch(/^00-[0-9a-f]{32}-[0-9a-f]{16}-01$/)
  expect(headers).toMatchObject({ 'X-Request-ID': 'request-1', 'X-VRD-Operation-ID': context.operation_id })
  expect(sink).toHaveBeenCalledWith({ event_name: 'network.request.result', ...context }, 'first')
})

test('a failing sink does not fail its caller', () => {
  setObservationSink(() => {
    throw new Error('queue closed')
  })
  expect(() => recordObservation({ event_name: 'app.start' })).not.toThrow()
})

test('the same fact has the same id, in the form of a random UUID', () => {
  const id = deterministicEventId('owner', 'browser.tool.result', 'call')
  // The characters at index 14 and 19 are overwritten with 4 and 8, whatever the digest gave.
  expect(id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-8[0-9a-f]{3}-[0-9a-f]{12}$/)
  expect(deterministicEventId('owner', 'browser.tool.result', 'call')).toBe(id)
  expect(deterministicEventId('owner', 'browser.tool.started', 'call')).not.toBe(id)
})

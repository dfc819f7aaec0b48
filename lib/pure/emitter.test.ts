/*
 * Covers who receives an event when subscriptions double, end or begin around it, and where a
 * listener's failure goes. Failures pass through one handler shared by all emitters, so a test
 * that expects one has to collect it.
 */
import { expect, test, vi } from 'vitest'
import { collectListenerFailures } from '../../tests/support/runner/listener-failures.ts'
import { Emitter } from './emitter.ts'

test('ending one of two subscriptions of the same function leaves the other', () => {
  const events = new Emitter<{ change: [number] }>()
  const listener = vi.fn()
  const end = events.on('change', listener)
  events.on('change', listener)

  end()
  events.emit('change', 1)

  expect(listener.mock.calls).toEqual([[1]])
})

test('an event reaches neither those who left nor those who came while it was told', () => {
  const events = new Emitter<{ change: [] }>()
  const leaver = vi.fn()
  const newcomer = vi.fn()
  events.on('change', () => {
    // The constant is set further down, but this runs only once the event is emitted.
    endLeaver()
    events.on('change', newcomer)
  })
  const endLeaver = events.on('change', leaver)

  events.emit('change')

  // `emit` goes through a copy of the set, which lacks the newcomer, and asks the set itself
  // before each call, which lacks the leaver.
  expect(leaver).not.toHaveBeenCalled()
  expect(newcomer).not.toHaveBeenCalled()
})

const failure = new Error('broken listener')

function throwFailure(): never {
  throw failure
}

test.each([
  ['throws', throwFailure],
  ['rejects', async () => throwFailure()],
])('a listener that %s is reported, and neither fails the sender nor silences the next', async (_, broken) => {
  const failures = collectListenerFailures()
  const events = new Emitter<{ change: [] }>()
  const next = vi.fn()
  events.on('change', broken)
  events.on('change', next)

  events.emit('change')

  expect(next).toHaveBeenCalledOnce()
  // A rejection is reported only after `emit` has returned, hence the polling.
  await expect.poll(() => failures).toEqual([failure])
})

// Nothing collects the failure here, so it must count against the test itself.
test.fails('a test in which a listener throws fails', () => {
  const events = new Emitter<{ change: [] }>()
  events.on('change', throwFailure)
  events.emit('change')
})

/*
 * Drives the guard with plain emitters in place of the two output streams, so a broken pipe can be
 * played either as an error event or as a write that throws. Mocked methods show which lines still
 * get through.
 */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { guardConsolePipes } from './console-guard.ts'

const closedPipe = Object.assign(new Error('write EPIPE'), { code: 'EPIPE' })

function aGuardedConsole() {
  const log = vi.fn()
  const warn = vi.fn()
  const output = new EventEmitter()
  const errors = new EventEmitter()
  // A copy, because the guard replaces methods on the object it is given, and the console of the
  // test run must keep its own.
  const console = { ...globalThis.console, log, warn }
  return { console, log, warn, output, errors, undo: guardConsolePipes(console, output, errors) }
}

test('a closed pipe silences its own stream for good, and not the other', () => {
  const { console, log, warn, output } = aGuardedConsole()

  output.emit('error', closedPipe)
  console.log('lost')
  console.warn('heard')

  expect(log).not.toHaveBeenCalled()
  expect(warn).toHaveBeenCalledWith('heard')
})

test('a write that throws at once is the last one', () => {
  const { console, warn } = aGuardedConsole()
  // The first call throws inside the wrapper, which marks the stream as broken. The second then
  // never reaches the mock.
  warn.mockImplementation(() => {
    throw closedPipe
  })

  console.warn('first')
  console.warn('second')

  expect(warn).toHaveBeenCalledOnce()
})

test('other failures stay failures, and the guard can be undone', () => {
  const { console, log, errors, undo } = aGuardedConsole()
  // The guard's listener throws again whatever is not EPIPE, and emit passes that on to its caller
  // at once.
  expect(() => errors.emit('error', new Error('disk full'))).toThrow('disk full')

  undo()

  expect(console.log).toBe(log)
  expect(errors.listenerCount('error')).toBe(0)
})

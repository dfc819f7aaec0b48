/*
 * Checks the periodic guard on a connection with a scripted runtime, through three intervals:
 * idle, running with a valid account, and running after the login is lost.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { standardError } from '../../../common/errors/index.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import { aConnection, aMessage } from '../connection/scripted-connection.fixture.ts'
import { guardSingleTask } from './start.ts'

test('every 30 s a running task is checked, and it ends once its account has lost the right to it', async () => {
  const authorize = vi.fn(async () => 'alice')
  const { connection, runtime } = await aConnection({ authorize })
  const startupTimers = new Timers()
  // Faking just the intervals leaves the other timers real, so the connection can work normally
  // while the test moves the guard's clock.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => {
    startupTimers.close()
    vi.useRealTimers()
  })
  guardSingleTask({ startupTimers, singleTaskConnection: connection })

  // Forgets the calls made while the connection was set up.
  authorize.mockClear()
  await vi.advanceTimersByTimeAsync(30_000)
  expect(authorize).not.toHaveBeenCalled()
  await connection.start(aMessage())
  await vi.advanceTimersByTimeAsync(30_000)
  expect(connection.state.status).toBe('running')

  authorize.mockRejectedValue(standardError('LOGIN_REQUIRED'))
  await vi.advanceTimersByTimeAsync(30_000)
  // Polled, because closing the connection takes further asynchronous steps after the interval has
  // fired.
  await expect.poll(() => connection.state).toMatchObject({ status: 'idle', items: [] })
  expect(runtime.requests('turn/interrupt').length).toBe(1)
  expect(runtime.client.connected).toBe(false)
})

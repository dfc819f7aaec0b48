/*
 * Adds steps out of order, two of them failing, and checks the order of the stops, the gathered
 * failures and that a second call starts nothing.
 */
import { expect, test } from 'vitest'
import { OrderedShutdown } from './ordered-shutdown.ts'

test('services stop once and in the fixed order, and failures are gathered by name', async () => {
  const shutdown = new OrderedShutdown()
  const stopped: string[] = []
  shutdown.add('drafts', async () => stopped.push('drafts'))
  shutdown.add('tray', () => Promise.reject(new Error('bus gone')))
  // This throws at once instead of rejecting. Both kinds of failure must end up in the list, and
  // the second notifier must still run.
  shutdown.add('notifiers', () => JSON.parse('{'))
  shutdown.add('notifiers', () => stopped.push('second notifier'))
  shutdown.events.on('begin', () => stopped.push('begin'))

  const outcome = shutdown.shutdownServices()

  await expect(outcome).rejects.toMatchObject({
    message: 'DESKTOP_SHUTDOWN_INCOMPLETE',
    errors: [{ message: 'notifiers' }, { message: 'tray', cause: { message: 'bus gone' } }],
  })
  // The very same promise comes back, so a later caller waits for the running shutdown.
  expect(shutdown.shutdownServices()).toBe(outcome)
  expect(stopped).toEqual(['begin', 'second notifier', 'drafts'])
})

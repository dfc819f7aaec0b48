/*
 * Checks, on one watch that both tests share and each collect empties, that running timers and
 * processes are ended and reported with their origin, while finished ones are passed over.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { Timers } from '../../../lib/waiting/timers.ts'
import { LeakWatch } from './leaks.ts'

const watch = new LeakWatch(() => 'a careless test')
const startChild = () => spawn(process.execPath, ['-e', 'process.stdin.resume()'])

test('what is left running is ended, and named with the test and the code that started it', async () => {
  new Timers().every(60_000, () => {})
  const exited = once(startChild(), 'exit')

  // Without a grace period collect doesn't wait, so both are still running, and they come back in
  // the order they were started.
  expect(await watch.collect(0)).toEqual([
    expect.stringMatching(/^interval of 60000 ms, started by "a careless test"\n.*timers\.ts.*\n.*leaks\.test\.ts/),
    expect.stringMatching(/^process \d+ \(.*node.*\), started by "a careless test"\n.*startChild/),
  ])
  expect(await exited).toEqual([null, 'SIGKILL'])
})

test('a timer that has fired or was cleared, and a process that is on its way out, are no leaks', async () => {
  await new Promise(resolve => setTimeout(resolve))
  clearInterval(setInterval(() => {}, 60_000))
  startChild().kill()

  // The grace period is only an upper bound: collect returns once the killed child has exited.
  expect(await watch.collect(20_000)).toEqual([])
})

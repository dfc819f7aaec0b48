/*
 * Measures how long the main process's event loop was blocked at most while some work runs. A
 * signal makes Node open its inspector, whose address is then picked out of the application's
 * output. Over that connection a delay histogram is started before the work and read after it.
 */
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { WebSocket } from 'undici'
import type { ApplicationProcess, Installation } from '../support/installation.ts'

/** The application must be started with this. */
export const inspectable = { NODE_OPTIONS: '--inspect-port=0' }

/** Only the main process's inspector can watch its thread from outside. */
export async function longestStretchMs(
  installation: Installation,
  { child }: ApplicationProcess,
  work: () => Promise<void>,
) {
  child.kill('SIGUSR1')
  const findUrl = () => /Debugger listening on (\S+)/.exec(installation.output)?.[1]
  while (!findUrl()) await sleep(20)
  const inspector = new WebSocket(findUrl() ?? '')
  await once(inspector, 'open')
  async function evaluate(expression: string): Promise<number> {
    inspector.send(
      JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression, includeCommandLineAPI: true } }),
    )
    const [{ data }] = await once(inspector, 'message')
    return JSON.parse(data).result.result.value
  }
  try {
    // `require` exists in an evaluated expression only through the command line API. The global
    // keeps the histogram for the later read.
    await evaluate("(globalThis.delays = require('node:perf_hooks').monitorEventLoopDelay({ resolution: 1 })).enable()")
    await work()
    return (await evaluate('delays.max')) / 1e6
  } finally {
    inspector.close()
  }
}

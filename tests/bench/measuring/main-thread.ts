/*
 * Talks to the main process through Node's inspector, to find its longest blocked stretch or to
 * force a garbage collection. Both open a connection of their own with `openInspector`, send
 * commands through its `ask`, and close it whether or not the work succeeds.
 */
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { WebSocket } from 'undici'
import type { ApplicationProcess, Installation } from '../../support/installation.ts'

/** The application must be started with this. */
export const inspectable = { NODE_OPTIONS: '--inspect-port=0' }

/** How long the main process's thread was held up at the longest, which only its inspector can watch from outside. */
export async function longestStretchMs(
  installation: Installation,
  run: ApplicationProcess,
  work: () => Promise<void>,
): Promise<number> {
  const { ask, close } = await openInspector(installation, run)
  const evaluate = async (expression: string) =>
    (await ask('Runtime.evaluate', { expression, includeCommandLineAPI: true })).result.value
  try {
    // The histogram is put on the global object because the second evaluation shares no local
    // variables with this one.
    await evaluate("(globalThis.delays = require('node:perf_hooks').monitorEventLoopDelay({ resolution: 1 })).enable()")
    await work()
    return (await evaluate('delays.max')) / 1e6
  } finally {
    close()
  }
}

export async function collectMainGarbage(installation: Installation, run: ApplicationProcess): Promise<void> {
  const { ask, close } = await openInspector(installation, run)
  await ask('HeapProfiler.collectGarbage').finally(close)
}

async function openInspector(installation: Installation, { child }: ApplicationProcess) {
  child.kill('SIGUSR1')
  const findUrl = () => /Debugger listening on (\S+)/.exec(installation.output)?.[1]
  // The address appears in the output some time after the signal. If an earlier call has left it
  // there, the loop ends at once.
  while (!findUrl()) await sleep(20)
  const inspector = new WebSocket(findUrl() ?? '')
  await once(inspector, 'open')
  return {
    async ask(method: string, params = {}) {
      // The identifier is the same for every command and the next message is taken as the answer,
      // so commands must be awaited one by one.
      inspector.send(JSON.stringify({ id: 1, method, params }))
      const [{ data }] = await once(inspector, 'message')
      return JSON.parse(data).result
    },
    close: () => inspector.close(),
  }
}

import { fork } from 'node:child_process'
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'

const usual = { program: 'out/services/main.js', port: 47820, data: '.local/services' }
const patienceMs = 2000

/**
 * Starts this clone's services, and returns their process unless they run already. The application sends its saved
 * token to whoever has the port, so with anybody else there this throws.
 */
export async function ensureServices({ program, port, data } = usual) {
  if (await areOursRunning({ port, data })) return undefined
  const services = fork(program, ['--port', String(port), '--data', data], { execArgv: [] })
  const isReady = await Promise.race([once(services, 'message'), once(services, 'exit').then(() => false)])
  if (!isReady) throw new Error('The application was not started, since its services are not there.')
  return services
}

/** Only this user can read the id that the services draw at each start, and only they answer with it. */
export async function areOursRunning({ port, data } = usual) {
  try {
    const runId = await readFile(join(data, 'run-id'), 'utf8')
    const signal = AbortSignal.timeout(patienceMs)
    const answer = await fetch(`http://127.0.0.1:${port}/developers/run-id`, { signal, redirect: 'error' })
    return (await answer.json()).runId === runId
  } catch {
    // Whether the port is free shows when the services try to take it.
    return false
  }
}

/*
 * Runs the process that speaks the protocol over its standard streams. Input goes to the
 * connection, which calls `handle`; `initialize` must come first and begins to load the runtime,
 * and later requests wait for that same promise. Closed input, a failing output, a signal or an
 * uncaught exception lead to `end`, which does its work once.
 */
import { setImmediate as nextTick } from 'node:timers/promises'
import type { RequestResult } from '../common/runtime/index.ts'
import { findOverrideLines } from './config/overrides.ts'
import { createLog } from './log.ts'
import type { Runtime } from './runtime.ts'
import { Connection } from './wire/connection.ts'
import { checkParams } from './wire/dispatch.ts'
import { RpcError } from './wire/rpc-error.ts'

/** The client forces the end 2.5 s after it asked for it. */
const shutdownLimitMs = 2000

function serve(home: string, overrideLines: string[]): void {
  const log = createLog(home)
  const connection = new Connection(process.stdout, handle, log)
  let runtime: Promise<Runtime> | undefined
  let isEnding = false

  async function handle(method: string, params: unknown): Promise<unknown> {
    if (isEnding) throw new RpcError('The runtime is shutting down')
    if (method === 'initialize') return initialize(params)
    if (!runtime) throw new RpcError('Not initialized')
    return (await runtime).handle(method, params)
  }

  function initialize(params: unknown): RequestResult<'initialize'> {
    if (runtime) throw new RpcError('Already initialized')
    runtime = load(checkParams('initialize', params).clientInfo.name)
    // Keeps a failed start from becoming an unhandled rejection. `runtime` still holds the
    // original promise, so requests that await it get the error.
    runtime.catch(error => log('start-failed', { error }))
    return { protocolVersion: 'app-server-v2' }
  }

  async function load(clientName: string): Promise<Runtime> {
    // The handshake is answered before the databases and most of the program are even read.
    await nextTick()
    const { startRuntime } = await import('./runtime.ts')
    return startRuntime({ home, overrideLines, clientName, connection, log })
  }

  async function end(exitCode: number): Promise<void> {
    if (isEnding) return
    isEnding = true
    // Set before the close is awaited, so that a close that hangs can't keep the process alive.
    setTimeout(() => process.exit(exitCode), shutdownLimitMs)
    // A runtime that is still loading is waited for and then closed.
    await runtime?.then(started => started.close()).catch(error => log('close-failed', { error }))
    // The exit waits until the answers already written have been flushed.
    process.stdout.end(() => process.exit(exitCode))
  }

  process.stdin.on('data', (chunk: Buffer) => connection.receive(chunk))
  process.stdin.on('close', () => end(0))
  process.stdout.on('error', () => end(0))
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, () => end(0))
  process.on('uncaughtException', error => {
    log('crashed', { error })
    void end(1)
  })
}

const home = process.env.DIVUR_HOME
/**
 * An empty list is truthy, so `app-server` without `-c` starts too.
 */
const overrideLines = findOverrideLines(process.argv.slice(2))
if (home && overrideLines) serve(home, overrideLines)
else {
  console.error('Usage: DIVUR_HOME=<folder> virelo-runtime app-server --stdio [-c key=value]…')
  process.exitCode = 2
}

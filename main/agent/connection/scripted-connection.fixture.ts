/*
 * Builds real agent connections on top of a scripted runtime and temporary folders, for use in
 * tests. The runtime, the folders and the dependencies are made once per setting, so a second
 * connection from the same setting meets the same stored threads. Account and model answers come
 * from a mutable object that is read at each call. The helpers must run inside a test, since
 * closing is registered with the test runner.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { TurnInput } from '../../../common/conversation/index.ts'
import { ScriptedRuntime } from '../../../tests/support/scripted-runtime/index.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import type { ModelSettings } from '../launch/model-settings.ts'
import { AgentConnection } from './agent-connection.ts'
import type { AgentConnectionDependencies } from './dependencies.ts'
import type { ConnectionEvents } from './events.ts'
import type { ReconcileRequest } from './threads/thread-opener.ts'

/**
 * The default signal is a new one for each call and never aborts, so a test passes its own to try
 * a cancellation.
 */
export const aResumption = (turnId: string | null, signal = new AbortController().signal): ReconcileRequest => ({
  turnId,
  generation: 1,
  signal,
  action: 'resume',
})

export const aMessage = (given: Partial<TurnInput> = {}): TurnInput => ({ text: '分析', attachments: [], ...given })

/** A connection to a scripted runtime, with a folder selected. The test may change `world` at any time. */
export async function aConnection(given: Partial<AgentConnectionDependencies> = {}) {
  const root = await temporaryFolder()
  const folder = join(root, 'project')
  const userData = join(root, 'user-data')
  await Promise.all([mkdir(folder), mkdir(userData)])
  const runtime = new ScriptedRuntime()
  // The callbacks below look into this object when they are called, so a change affects the next
  // authorization or model read, not values already handed out.
  const world = { accountKey: 'alice', settings: {} as Partial<ModelSettings>, onCall: () => {} }
  // Taken from `given` up front, because the model URL below is built from it and must agree with
  // an origin that a test overrides.
  const serviceOrigin = given.serviceOrigin ?? 'https://services.invalid'
  const dependencies: AgentConnectionDependencies = {
    binary: 'runtime',
    userData,
    homeRoot: join(userData, 'accounts'),
    serviceOrigin,
    request: fetch,
    createClient: runtime.createClient,
    authorize: async () => {
      // Runs before the key is read, so a test can switch the account, or throw, in the very
      // middle of a call.
      world.onCall()
      return world.accountKey
    },
    models: {
      read: async (accountKey, model = 'vrd-default') => {
        world.onCall()
        // `world.settings` comes last and can replace any of these values, the requested model
        // included.
        return { url: `${serviceOrigin}/api/model/v1`, apiKey: `token-of-${accountKey}`, model, ...world.settings }
      },
    },
    ...given,
  }

  /** Another one for the same account and folder, as after a restart of the application. */
  async function reconnect(): Promise<AgentConnection> {
    const connection = new AgentConnection(dependencies)
    // Registered before the folder is selected, so the connection is closed even if that step
    // fails.
    onTestFinished(() => connection.close())
    await connection.selectWorkspace(folder)
    return connection
  }

  const connection = await reconnect()

  /** Collects the first argument of each such event from now on. */
  function heard<Name extends keyof ConnectionEvents>(name: Name): ConnectionEvents[Name][0][] {
    const values: ConnectionEvents[Name][0][] = []
    // The returned array is live: it grows with later events, and what was emitted before the call
    // is missing from it.
    connection.events.on(name, (...[value]) => void values.push(value))
    return values
  }

  return { connection, runtime, world, folder, dependencies, reconnect, heard }
}

export async function aRunningTurn(given: Partial<AgentConnectionDependencies> = {}) {
  const setting = await aConnection(given)
  const { threadId, turnId } = await setting.connection.start(aMessage({ clientUserMessageId: 'first' }))
  // Fails early with a clear message, and narrows both ids to strings for the returned setting.
  if (!threadId || !turnId) throw new Error('The turn has not started')
  return { ...setting, threadId, turnId, turn: { threadId, turnId } }
}

export const aCommandApproval = (turn: { threadId: string; turnId: string }) => ({
  ...turn,
  itemId: 'command',
  reason: null,
  command: 'pip install scanpy',
  cwd: '/',
  availableDecisions: ['accept' as const, 'decline' as const],
})

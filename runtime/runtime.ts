/*
 * Builds the runtime from its launch settings and returns the two calls its owner needs: one to
 * handle requests, one to shut down. Configuration and store come first, since the shared core is
 * made of them; the turn runner, the loaded threads and the agent tree are built on that core, and
 * the extensions after these. The request handlers are then merged into one table, which every
 * incoming request is dispatched through.
 */
import { systemClock } from '../lib/pure/clock.ts'
import { AgentTree } from './agents/agent-tree.ts'
import { collaborationTools } from './agents/collaboration-tools.ts'
import { agentRequests } from './agents/requests.ts'
import { readConfig } from './config/config.ts'
import { readModelInfo } from './config/model-catalog.ts'
import { applyOverrides } from './config/overrides.ts'
import type { Core } from './core.ts'
import type { Extension, ExtensionHost, Log, RequestHandlers } from './extension.ts'
import { createExtensions } from './extensions.ts'
import { type Entry, textPart } from './model/conversation.ts'
import { ModelClient } from './model/model-client.ts'
import { openStore } from './store/store.ts'
import { catalogueRequests } from './threads/catalogue-requests.ts'
import { LoadedThreads } from './threads/loaded-threads.ts'
import { threadRequests } from './threads/thread-requests.ts'
import { clientTools } from './tools/client-tools.ts'
import { planTool } from './tools/plan.ts'
import { recoveryRequests } from './turns/recovery.ts'
import { turnRequests } from './turns/requests.ts'
import { TurnRunner } from './turns/turn-runner.ts'
import type { Connection } from './wire/connection.ts'
import { dispatch } from './wire/dispatch.ts'

export interface Runtime {
  handle(method: string, params: unknown): unknown
  close(): Promise<void>
}

interface Launch {
  home: string
  overrideLines: string[]
  clientName: string
  connection: Connection
  log: Log
}

export async function startRuntime({ home, overrideLines, clientName, connection, log }: Launch): Promise<Runtime> {
  // Only the key of a line that can't be used is logged.
  const settings = applyOverrides(overrideLines, key => log('invalid-override', { key }))
  const config = readConfig(home, settings, process.env)
  const clock = systemClock
  const store = await openStore(home, clientName, clock)
  // The core holds this very array, which stays empty until the push below. Fill it in place: a
  // new array would never reach the core. Code that runs while the runner, the threads or the
  // agents are constructed can't count on finding extensions in it.
  const extensions: Extension[] = []
  const core: Core = { config, clock, log, connection, store, modelClient: new ModelClient(config), extensions }

  const runner = new TurnRunner(core)
  const loaded = new LoadedThreads(core)
  const agents = new AgentTree(core, runner, loaded)
  extensions.push(
    ...createExtensions(hostOf(core)),
    planTool(core),
    clientTools(core),
    collaborationTools(core, agents),
  )

  // On a repeated method name the later entry wins, so an extension would replace a built-in
  // handler. An extension without requests adds nothing.
  const handlers: RequestHandlers = Object.assign(
    {},
    catalogueRequests(core, runner, loaded),
    threadRequests(core, loaded, agents),
    turnRequests(core, runner, loaded),
    recoveryRequests(core, runner, loaded),
    agentRequests(core, agents),
    ...extensions.map(extension => extension.requests),
  )
  for (const extension of extensions) extension.start?.()

  return {
    handle(method, params) {
      store.turns.abandonOrphans()
      return dispatch(handlers, method, params)
    },
    // The order matters: turns end first, then the extensions, and the database closes last
    // because both may still use it. An extension whose closing rejects is logged and doesn't keep
    // the others or the database from closing.
    async close() {
      await runner.close()
      const results = await Promise.allSettled(extensions.map(extension => extension.close?.()))
      for (const result of results) {
        if (result.status === 'rejected') log('close-failed', { error: result.reason })
      }
      store.database.close()
    },
  }
}

/**
 * Gives extensions a narrow view of the core instead of the store and the connection themselves.
 */
function hostOf({ config, clock, log, connection, store, modelClient }: Core): ExtensionHost {
  return {
    config,
    clock,
    log,
    notify: (method, params) => connection.notify(method, params),
    pastThreads: () => store.threads.atRest(),
    itemsOf: threadId => store.items.walk(threadId),
    // A single question outside any thread: one user message, no tools and no developer texts, and
    // nothing is stored here. The model's details are read again at each call.
    async askModel({ model: modelId, effort = null, instructions, text }, signal) {
      const model = await readModelInfo(config.modelCatalogPath, modelId)
      const entries: Entry[] = [{ type: 'user', parts: [textPart(text)] }]
      return modelClient.answerText({ model, effort, instructions, developerTexts: [], entries, tools: [] }, signal)
    },
  }
}

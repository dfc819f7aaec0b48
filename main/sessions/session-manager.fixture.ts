/*
 * Builds a session manager on temporary folders and scripted runtimes, and returns it with helpers
 * that act as the window would. The fake dependencies read `world` at the time of each call, so a
 * test can change the sign-in, the clock or the settings under a running manager. The state file
 * is written before the manager is made, because the first action loads it.
 */
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { standardError } from '../../common/errors/index.ts'
import { defaultAppSettings } from '../../common/settings/index.ts'
import type { WorkbenchKind, WorkbenchRequestOf } from '../../common/workbench/index.ts'
import { writeAtomic } from '../../lib/files/write-atomic.ts'
import { newId } from '../../lib/pure/clock.ts'
import { anExchange, ScriptedRuntime } from '../../tests/support/scripted-runtime/index.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import type { AgentHost, ModelSettings } from '../agent/index.ts'
import { SessionManager } from './session-manager.ts'
import type { DesktopState } from './state/desktop-state.ts'

interface Given {
  /**
   * Spread last over the default host, so a member given here replaces the default one whole.
   */
  host?: Partial<AgentHost>
  /** What Alice's state file holds before the first start. */
  state?(projectId: string): Partial<DesktopState>
}

/**
 * A session manager on a scripted runtime, with Alice signed in and one project. Its state file isn't sealed.
 * `world.onCall` hears each call to the account, the models, the settings and the disk.
 */
export async function aManager({ host, state }: Given = {}) {
  const root = await temporaryFolder()
  const folder = join(root, 'cells')
  const userData = join(root, 'user-data')
  const homeRoot = join(userData, 'accounts')
  const statePath = join(homeRoot, 'alice/desktop-state.encrypted')
  await Promise.all([mkdir(folder), mkdir(join(homeRoot, 'alice'), { recursive: true })])
  const runtime = new ScriptedRuntime()
  const runtimeOfBob = new ScriptedRuntime()
  const { id: projectId } = runtime.addProject({ name: 'cells', roots: [{ path: folder }] })
  // The project comes first because the file names its id. `migrated: true` spares most tests the
  // import of old threads, and what `state` returns overrides it.
  await writeAtomic(statePath, JSON.stringify({ migrated: true, projectId, ...state?.(projectId) }))
  const world = {
    accountKey: 'alice',
    revision: 1,
    now: Date.now(),
    settings: defaultAppSettings(),
    modelSettings: {} as Partial<ModelSettings>,
    onCall: () => {},
  }

  function signedIn(): string {
    // Thrown before `called` is entered, so `world.onCall` doesn't hear an `authorize` that fails
    // for want of an account.
    if (!world.accountKey) throw standardError('LOGIN_REQUIRED')
    return world.accountKey
  }
  /** Its answer is the one that was true when it was asked. */
  async function called<T>(answer: T): Promise<T> {
    // If `onCall` throws, this call rejects with that error, which is how a test plays an outage.
    world.onCall()
    return answer
  }

  const serviceOrigin = 'https://services.invalid'
  const agentHost: AgentHost = {
    binary: 'runtime',
    userData,
    homeRoot,
    serviceOrigin,
    request: fetch,
    // The home folder decides the runtime: Bob's gets his own, and any other home gets Alice's.
    createClient: launch => (launch.home === join(homeRoot, 'bob') ? runtimeOfBob : runtime).createClient(launch),
    authorize: async () => called(signedIn()),
    models: {
      read: (accountKey, model = 'vrd-default') =>
        called({
          url: `${serviceOrigin}/api/model/v1`,
          apiKey: `token-of-${accountKey}`,
          model,
          ...world.modelSettings,
        }),
    },
    ...host,
  }
  const manager = new SessionManager({
    agentHost,
    sealer: {
      // The text goes to disk as it is, which lets `savedState` parse the file as JSON.
      encrypt: text => called(Buffer.from(text)),
      encryptInto: async (file, pieces) => file.writeFile(await called(Buffer.concat([...pieces].map(Buffer.from)))),
      decrypt: bytes => called(Buffer.from(bytes).toString()),
    },
    localAuthorize: signedIn,
    // Independent of `accountKey`: a test that wants a changed revision has to set
    // `world.revision` itself.
    accountRevision: () => world.revision,
    appSettings: { read: () => called({ accountRevision: world.revision, settings: world.settings }) },
    modelFreeCatalog: false,
    clock: { now: () => world.now },
    newId,
  })
  onTestFinished(() => manager.close())

  const act = <Kind extends WorkbenchKind>(kind: Kind, fields: Omit<WorkbenchRequestOf<Kind>, 'kind'>) =>
    manager.action({ kind, ...fields } as WorkbenchRequestOf<Kind>)

  /** A finished conversation that only the runtime knows of. Returns its id. */
  const addSession = (name: string) => runtime.addThread({ name, projectId, cwd: folder, turns: [anExchange(name)] }).id

  async function write(sessionId: string, text: string) {
    // The draft goes first, and its answer gives the composer revision that the enqueue must name.
    const { composer } = await act('draft', { sessionId, text })
    return act('composer', { sessionId, revision: composer.revision, operation: { type: 'enqueue' } })
  }

  /** In a new session. The turn runs until the test ends it. */
  async function startTask(text: string) {
    const { state } = await write((await act('sessionNew', {})).sessionId ?? '', text)
    // Fails here, and not in a later expectation, if the message was accepted without a turn.
    if (!state?.threadId || !state.turnId) throw new Error('The turn has not started')
    return { threadId: state.threadId, turnId: state.turnId }
  }

  // Reads the disk and not the manager's memory, so it shows what has been written so far.
  const savedState = async (): Promise<DesktopState> => JSON.parse(await readFile(statePath, 'utf8'))

  return {
    manager,
    runtime,
    runtimeOfBob,
    world,
    act,
    addSession,
    write,
    startTask,
    savedState,
    projectId,
    folder,
    homeRoot,
  }
}

/*
 * Builds a bridge over a scripted session manager, with an in-memory relay that records what the
 * bridge posts. The helpers drive it through tick and then look up the matching post, so tests see
 * what a relay would receive. The workspace, journal path and clock outlive a single bridge, which
 * lets restartBridge show what the journal preserves.
 */
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import {
  type DirectoryListing,
  type OperationFailure,
  type OperationResult,
  type RemoteScope,
  type RemoteSessionSnapshot,
  resourceCursorPrefix,
} from '../../common/remote/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import type { PhoneOperation } from '../../tests/support/services/phone.ts'
import { aManager } from '../sessions/session-manager.fixture.ts'
import type { ClaimedRead } from './bridge/answer-read.ts'
import { RemoteWorkspaceBridge } from './bridge/workspace-bridge.ts'
import type { ReadAttachment } from './operations/operation-step.ts'
import { RemoteWorkspace } from './workspace/remote-workspace.ts'

/**
 * Joins the fields of different outcomes so that tests can read them without narrowing; a real
 * receipt holds only some.
 */
type Receipt = { status: string; result: Required<OperationResult> & OperationFailure & DirectoryListing }
type Snapshot = RemoteSessionSnapshot & Record<string, unknown>

/** A bridge over a scripted runtime, for a host that opens the one project's folder. The test plays the relay. */
export async function aHost(given: Partial<RemoteScope> = {}, readAttachment?: ReadAttachment) {
  const parts = await aManager()
  const { manager, world, folder, homeRoot, projectId, runtime } = parts
  const scope = { node_id: 'node', host_token: 'a'.repeat(64), workspace: folder, ...given }
  const workspace = new RemoteWorkspace({ sessionManager: manager, readAttachment })
  const journalPath = join(homeRoot, 'journal.workspace')
  const clock = { now: () => world.now }
  // The pattern matches just an empty path, so no post fails until a test replaces it.
  const relay = { isLive: true, failing: /^$/, posts: [] as { path: string; body: Record<string, unknown> }[] }
  const posted = (end: string) => relay.posts.filter(({ path }) => path.endsWith(end)).map(({ body }) => body)

  async function request(path: string, body: object) {
    // Recorded before the failure below, as if the relay got the post but its answer was lost. The
    // JSON round trip takes a copy that later changes can't touch, and drops undefined fields.
    relay.posts.push({ path, body: JSON.parse(JSON.stringify(body)) })
    if (relay.failing.test(path)) throw new Error('The answer was lost')
    return {}
  }

  const newBridge = () =>
    new RemoteWorkspaceBridge({ workspace, scope, journalPath, request, clock, isLive: () => relay.isLive })
  let bridge = newBridge()
  await bridge.initialize()
  // Reads the variable at the end of the test, so it closes the latest bridge after a restart.
  onTestFinished(() => {
    workspace.close()
    return bridge.close()
  })

  async function restartBridge() {
    // Closed first, so that two bridges don't work on one journal file.
    await bridge.close()
    bridge = newBridge()
    await bridge.initialize()
  }

  /** In the project, unless it names another. */
  async function deliver({ operation_id = newId(), ...fields }: PhoneOperation) {
    await bridge.tick({ operation: { operation_id, project_id: projectId, ...fields } })
    // The last one counts, since delivering the same id again posts its receipt again. It is
    // undefined, despite the cast, if no receipt was posted.
    return posted(`/operations/${operation_id}`).at(-1) as Receipt
  }

  async function ask(read: Omit<ClaimedRead, 'read_id'>) {
    const read_id = newId()
    await bridge.tick({ reads: [{ read_id, ...read }] })
    return posted('/content').find(body => body.read_id === read_id)?.snapshot as Snapshot
  }

  /** The last that was sent of that kind, after one is due. */
  async function catalog(kind: string) {
    // Moves the scripted clock by 30 seconds instead of waiting for them.
    world.now += 30_000
    await bridge.tick({})
    // Searches all posts so far, so a tick that publishes nothing of this kind yields the earlier
    // items.
    return posted('/catalog').findLast(body => body.kind === kind)?.items as Record<string, unknown>[]
  }

  /** Its turn runs until the test ends it. */
  async function startRemoteTask() {
    // The session comes first, because sending needs its id.
    const { session_id } = (await deliver({ kind: 'session.create' })).result
    return (await deliver({ kind: 'session.send', session_id, text: '开始' })).result
  }

  return {
    ...parts,
    scope,
    workspace,
    journalPath,
    clock,
    relay,
    request,
    posted,
    restartBridge,
    deliver,
    ask,
    catalog,
    startRemoteTask,
    tick: () => bridge.tick({}),
    // The prefix marks the cursor as a resource query, with the query itself following as JSON.
    askResource: (session_id: string, query: object) =>
      ask({ session_id, cursor: resourceCursorPrefix + JSON.stringify(query) }),
    turnsStarted: () => runtime.requests('turn/start').length,
  }
}

/**
 * The const assertion keeps the scope's literal type, which would otherwise widen to string.
 */
export const cloud = { cloud: true, scope: 'account-projects' } as const

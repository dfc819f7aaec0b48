/*
 * Changes the account in the middle of each operation, at one of its calls after another, and
 * checks that nothing of it reaches the next account. `switchAtCall()` sets up a fresh connection,
 * runs the operation and makes the change at the given call. The test raises that number until the
 * operation ends without reaching it. The last test makes sure that a timeout or a rate limit
 * isn't taken for a change of account.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { defaultConversationState } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { anExchange } from '../../../tests/support/scripted-runtime/index.ts'
import type { AgentConnection } from './agent-connection.ts'
import { aConnection, aMessage, aResumption, aRunningTurn } from './scripted-connection.fixture.ts'

type Operation = (connection: AgentConnection, given: { threadId: string; folder: string }) => Promise<unknown>

/** Each begins with Alice's thread open. */
const operations: Record<string, Operation> = {
  start: connection => connection.start(aMessage()),
  'start with another model': connection => connection.start(aMessage({ model: 'other' })),
  stop: connection => connection.stop(),
  open: (connection, { threadId }) => connection.openKnownThread(threadId),
  'more history': connection => connection.moreHistory(),
  jump: connection => connection.jumpHistory(connection.state.navigation?.entries[0]?.id ?? ''),
  reconcile: connection => connection.reconcileTask({ ...aResumption('turn'), action: 'check' }),
  'check a receipt': connection => connection.checkMessageReceipt('m'),
  'select a model': connection => connection.selectModel('other'),
  'select a folder': (connection, { folder }) => connection.selectWorkspace(folder),
  'new thread': connection => connection.newThread(),
  'pick a thread': (connection, { threadId }) => connection.history().then(() => connection.resume(threadId)),
}

/** The two ways in which a connection learns of the new account while an operation waits. */
const notices = {
  'it is closed': (connection: AgentConnection) => connection.close(),
  'another call comes': (connection: AgentConnection) => connection.guard(),
}

/** Returns whether the operation has made that many calls. */
async function switchAtCall(callNumber: number, operate: Operation, notice: (connection: AgentConnection) => unknown) {
  const { connection, runtime, world, folder, dependencies } = await aConnection({
    newSessionPermission: async () => 'full',
  })
  const { id: threadId } = runtime.addThread({ cwd: folder, turns: [anExchange('Alice’s secret')] })
  await connection.openKnownThread(threadId)
  // Counting starts after the thread was opened, so only the operation's own calls are numbered.
  let calls = 0
  let noticed: unknown
  // Calls to the world and requests to the runtime share one counter. Number 1 therefore changes
  // the account at the second call, whichever side receives it.
  world.onCall = runtime.onRequest = () => {
    // Asking who is signed in is how the operation begins. Before its answer it is nobody's.
    if (++calls !== callNumber + 1) return
    world.accountKey = 'bob'
    // Not awaited here: the notice has to arrive while the operation is still waiting for this
    // call.
    noticed = notice(connection)
  }
  // The operation may fail or succeed; only what it leaves behind is judged.
  await operate(connection, { threadId, folder }).catch(() => {})
  await noticed
  // The operation made too few calls for this number, which ends the loop in the test.
  if (!noticed) return false

  const at = `at call ${callNumber}`
  expect(await connection.snapshot(), at).toEqual(defaultConversationState())
  expect(
    runtime.clients.filter(client => client.connected),
    at,
  ).toEqual([])
  // No runtime may have been launched in Bob's home, and below not even a folder may exist for
  // him.
  expect(
    runtime.clients.map(client => client.launchedWith.home),
    at,
  ).not.toContain(join(dependencies.homeRoot, 'bob'))
  expect(await readdir(dependencies.homeRoot), at).toEqual(['alice'])
  return true
}

/**
 * Twelve operations with two notices each give 24 cases.
 */
const cases = Object.entries(operations).flatMap(([name, operate]) =>
  Object.entries(notices).map(([how, notice]) => ({ name, how, operate, notice })),
)

test.each(cases)('$name leaves nothing to the next account, whenever $how', async ({ operate, notice }) => {
  let callNumber = 1
  // An operation of four calls is switched at the second, third and fourth; number 4 then finds no
  // call and returns false.
  while (await switchAtCall(callNumber, operate, notice)) callNumber++
  // Still 1 would mean that the account was never changed, and that nothing had been tested.
  expect(callNumber).toBeGreaterThan(1)
})

// `guard()` passes the error on to its caller, but the turn has to go on running.
test.each(['NETWORK_TIMEOUT', 'RATE_LIMITED'])('%s is no change of account, and ends no turn', async code => {
  const { connection, world } = await aRunningTurn()
  world.onCall = () => {
    throw new DesktopError(code, '请稍后重试。')
  }
  await expect(connection.guard()).rejects.toMatchObject({ code })
  expect(connection.state.status).toBe('running')
})

/*
 * Switches the account from alice to bob in the middle of an operation and checks that nothing of
 * alice's reaches bob. The operations table pairs each operation with an optional preparation, and
 * switchAtCall runs the pair in a fresh workday and changes the account at one numbered call. The
 * test at the end raises that number from 1 until the operation finishes before reaching it, so
 * the switch is tried at one call after another.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newId } from '../../lib/pure/clock.ts'
import { aManager } from './session-manager.fixture.ts'

/**
 * This text goes into session names, drafts, titles and file names, so one pattern can find a leak
 * from any of them.
 */
const secret = 'Alice’s secret'

/** Alice has a session that isn't open, and one that is. */
async function aWorkday() {
  const setting = await aManager()
  const { addSession, manager, act, projectId } = setting
  const closed = addSession(secret)
  const sessionId = addSession(secret)
  await act('sessionOpen', { id: sessionId, projectId })
  // A turn is started by writing to the open session. Operations that need a running turn, such as
  // stop and steer, use this as their preparation.
  const runTurn = () => setting.write(sessionId, secret)
  return { ...setting, closed, sessionId, runTurn, unload: () => manager.close() }
}

type Workday = Awaited<ReturnType<typeof aWorkday>>
type Step = (day: Workday) => Promise<unknown>

/**
 * Requests carry 1 and the switch sets the world to 2, so a request made for alice is out of date
 * once bob is there.
 */
const revision = 1
const file = { name: `${secret}.txt`, bytes: Buffer.from(secret) }
const plan = { title: secret, note: secret, sessionTarget: 'new' } as const
const handOver = { operationId: 'op', attemptId: 'attempt', check() {} }

/** The operation, and what has to happen before it. */
const operations: Record<string, [Step, before?: Step]> = {
  load: [({ act }) => act('snapshot', {}), ({ unload }) => unload()],
  'new session': [({ act }) => act('sessionNew', {})],
  open: [({ act, closed, projectId }) => act('sessionOpen', { id: closed, projectId })],
  'open from home': [({ act, closed }) => act('homeOpen', { id: closed, revision })],
  rename: [({ act, closed, projectId }) => act('sessionRename', { id: closed, name: secret, projectId })],
  pin: [({ act, closed }) => act('sessionPin', { id: closed, pinned: true })],
  archive: [({ act, sessionId }) => act('sessionArchive', { id: sessionId, archived: true })],
  attach: [({ act, sessionId }) => act('attachment', { sessionId, input: file })],
  send: [
    ({ act, sessionId }) => act('send', { sessionId }),
    ({ act, sessionId }) => act('draft', { sessionId, text: secret }),
  ],
  steer: [
    ({ act, sessionId }) => act('send', { sessionId }),
    ({ act, sessionId, runTurn }) => runTurn().then(() => act('draft', { sessionId, text: secret })),
  ],
  stop: [({ act, sessionId }) => act('stop', { sessionId }), ({ runTurn }) => runTurn()],
  'submit from home': [
    ({ act, projectId }) =>
      act('homeSubmit', { key: newId(), revision, projectId, text: secret, files: [file], permission: 'workspace' }),
  ],
  'create a project': [({ act, homeRoot }) => act('projectCreate', { path: homeRoot, name: secret, key: newId() })],
  'select a project': [({ act, projectId }) => act('projectSelect', { id: projectId })],
  'archive a project': [({ act, projectId }) => act('projectUpdate', { id: projectId, archived: true })],
  sidebar: [({ act, projectId }) => act('sidebarSessions', { revision, projectId, archived: false })],
  'recent sessions': [({ act, projectId }) => act('homeRecent', { projectId })],
  'project summaries': [({ act }) => act('homeProjectSummaries', { revision })],
  search: [({ manager, sessionId }) => manager.searchConversation({ sessionId, query: 'secret' })],
  'store a file tree': [
    ({ manager, projectId }) =>
      manager.fileTreeView({ projectId, view: { expanded: {}, selected: secret, scrollTop: 0, hidden: false } }),
  ],
  'plan options': [({ manager }) => manager.planOptions()],
  'run a plan': [({ manager, projectId }) => manager.runLocalPlan({ ...plan, projectId })],
  'run a plan in a session': [
    ({ manager, projectId, closed }) => manager.runLocalPlan({ ...plan, projectId, sessionId: closed }),
  ],
  'stop a plan': [({ manager, sessionId }) => manager.stopLocalPlan(sessionId), ({ runTurn }) => runTurn()],
  'stored tasks': [({ manager }) => manager.taskStatus('alice'), ({ unload }) => unload()],
  'open a task': [({ manager, closed }) => manager.openStatusTask('alice', closed)],
  'continue browsing': [
    ({ manager, sessionId }) =>
      manager.continueBrowser('alice', sessionId, { ...handOver, executionTaskId: sessionId }),
  ],
  'cancel browsing': [
    ({ manager, sessionId }) => manager.cancelBrowserTask('alice', sessionId, sessionId, () => {}),
    ({ runTurn }) => runTurn(),
  ],
}

/** Returns whether the operation has made that many calls. */
async function switchAtCall(callNumber: number, [operate, before]: [Step, Step?]): Promise<boolean> {
  // A new setting for each call number keeps an earlier switch from affecting this one.
  const day = await aWorkday()
  const { manager, runtime, runtimeOfBob, world, act, homeRoot } = day
  // The preparation runs before the hooks are set, so its calls are not counted and the switch
  // falls within the operation itself.
  await before?.(day)
  let calls = 0
  let noticed: Promise<unknown> | undefined
  let sentAtSwitch = 0
  const countSent = () => runtime.requests('turn/start').length + runtime.requests('turn/steer').length
  // World and runtime share one counter, so their calls are numbered in the order in which they
  // happen.
  world.onCall = runtime.onRequest = () => {
    // With callNumber 3, calls 1 and 2 pass, the third switches, and the fourth passes again
    // because the counter has moved on.
    if (++calls !== callNumber) return
    world.accountKey = 'bob'
    world.revision = revision + 1
    // What was sent up to here was sent for alice and is allowed. The count is compared again
    // below.
    sentAtSwitch = countSent()
    // The two ways in which the manager learns of it, by turns: it is closed, or another request comes.
    noticed = (callNumber % 2 ? manager.close() : manager.planOptions()).catch(() => {})
  }
  // An operation may fail because of the switch. The failure becomes undefined, and the checks
  // look at what is left behind.
  const result = await operate(day).catch(() => undefined)
  // The hooks are taken off so that the requests made by the checks below cannot set off a switch.
  world.onCall = runtime.onRequest = () => {}
  // The operation ended before this call number, so no switch took place and the caller's loop
  // ends.
  if (!noticed) return false
  // The close or request that met the switch has to settle before the state is looked at.
  await noticed

  const at = `at call ${callNumber}`
  // The operation's own result is checked too, since it may arrive after the switch and still hold
  // alice's data.
  const shown = [result, await act('snapshot', {}), await act('homeSnapshot', {}), await manager.taskStatus('bob')]
  expect(JSON.stringify(shown), at).not.toMatch(/secret|cells/)
  expect(
    runtime.clients.filter(({ connected }) => connected),
    at,
  ).toEqual([])
  // No turn was started or steered after the switch.
  expect(countSent(), at).toBe(sentAtSwitch)
  expect(JSON.stringify(runtime.clients.map(({ launchedWith }) => launchedWith)), at).not.toContain('token-of-bob')
  // Starting up and listing are all that bob's runtime may have been asked for.
  expect(
    runtimeOfBob.methods.filter(method => !/^initialize$|\/list$/.test(method)),
    at,
  ).toEqual([])

  await manager.close()
  expect(await readdir(join(homeRoot, 'bob')), at).not.toContain('attachments')
  // The second alternative matches the start of a UUID, so an id carried over into bob's state
  // fails the test even without the text.
  expect(await readFile(join(homeRoot, 'bob/desktop-state.encrypted'), 'utf8'), at).not.toMatch(/secret|[0-9a-f]{8}-/)
  return true
}

test.each(Object.entries(operations))(
  '%s leaves nothing to the next account, at whichever call it comes',
  async (_, steps) => {
    let callNumber = 1
    while (await switchAtCall(callNumber, steps)) callNumber++
    // An operation with five calls gives true for 1 to 5 and false for 6, so this ends at 6.
    // Ending at 1 would mean that no switch was ever tried.
    expect(callNumber).toBeGreaterThan(1)
  },
)

/*
 * Plays quits, crashes and system shutdowns against a core on the fake shell. A normal quit asks
 * the page, then names running work in a box, then stops the services and quits again. Each test
 * reads how far that went from the phase, the number of draft flushes and the exit code.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { aRunningCore } from '../desktop-core.fixture.ts'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => void vi.useRealTimers())

/**
 * With 0 ms the clock stands still, but promises that are already due get to run.
 */
const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

async function aDesktop(circumstances?: Parameters<typeof aRunningCore>[0]) {
  const core = await aRunningCore(circumstances)
  const flushDrafts = vi.fn()
  core.shutdown.add('drafts', flushDrafts)
  const outcome = () => ({
    phase: core.presence.presence().phase,
    flushed: flushDrafts.mock.calls.length,
    ended: core.shell.ending?.code,
  })
  return { ...core, outcome, boxes: core.shell.dialogs.messageBoxes }
}

const stillRunning = { phase: 'running', flushed: 0, ended: undefined }
const endedInOrder = { phase: 'quitting', flushed: 1, ended: 0 }

// Only the value true counts as a yes: the string 'yes' leaves the application running.
test.each([
  [true, endedInOrder],
  [false, stillRunning],
  ['yes', stillRunning],
])('with nothing running, the page’s answer %j decides alone', async (answer, expected) => {
  const { shell, answerCloseRequest, outcome, boxes } = await aDesktop()

  shell.app.quit()
  // Must follow the quit, because the answer takes its request id from the last question pushed to
  // the page.
  answerCloseRequest(answer)
  await settle()

  expect(outcome()).toEqual(expected)
  expect(boxes.shown).toEqual([])
})

test.each([
  ['继续运行', stillRunning],
  ['退出 Virelo', endedInOrder],
])('running work is named once, in one question, and %s is obeyed', async (button, expected) => {
  const { shell, runningWork, answerCloseRequest, outcome, boxes } = await aDesktop()
  runningWork.add('office', async () => true)
  runningWork.add('blender', () => false)
  // The first two ids share their first eight characters, so they merge into one label. Session
  // comes before office although it was added later, and blender reports false and is left out.
  runningWork.add('session', () => ['0123456789', '01234567ab', 'fedcba9876'])

  shell.app.quit()
  answerCloseRequest(true)
  await settle()
  // The phase is no longer running by now, so this quit is held back and opens no second box.
  shell.app.quit()
  shell.window.close()
  boxes.answer(button)
  await settle()

  expect(boxes.shown.map(box => box.detail?.split('\n')[1])).toEqual(['会话 01234567、会话 fedcba98、Office 操作'])
  expect(outcome()).toEqual(expected)
  expect(shell.callsOf('window.hide')).toEqual([])
})

test('answers of another question or another page do not count, and silence calls the quit off', async () => {
  const { shell, outcome } = await aDesktop()

  shell.app.quit()
  // The fake clock has not moved since the question. The first answer therefore misses its id by
  // one, and the second has the right number but comes from another page.
  shell.messages.send('vrd:close-response', [Date.now() - 1, true])
  shell.messages.send('vrd:close-response', [Date.now(), true], { pageId: 99 })
  // Together with the single millisecond below this makes 120,000 ms, the two minutes after which
  // silence counts as a no.
  await settle(119_999)
  expect(outcome().phase).toBe('confirmingQuit')

  await settle(1)
  expect(outcome()).toEqual(stillRunning)
})

test('a page that never came up is not asked', async () => {
  const { shell, outcome } = await aDesktop({ pageComesUp: false })
  shell.app.quit()
  await settle()
  expect(outcome()).toEqual(endedInOrder)
})

test('a page that crashes while it is asked is not waited for', async () => {
  const { shell, outcome } = await aDesktop()
  shell.app.quit()
  // No answer is ever sent here, so the crash alone has to release the waiting quit.
  shell.window.crashAndRecover()
  await settle()
  expect(outcome()).toEqual(endedInOrder)
})

test('a page that came back after a crash is asked again', async () => {
  const { shell, answerCloseRequest, outcome } = await aDesktop()
  shell.window.crashAndRecover()
  // Lets the recovery finish before the quit, so that the page is up again and its no counts.
  await settle()

  shell.app.quit()
  answerCloseRequest(false)
  await settle()

  expect(outcome()).toEqual(stillRunning)
})

test('a step that fails is told to the user once, and the rest still ends in order', async () => {
  const { shell, shutdown, answerCloseRequest, outcome, boxes } = await aDesktop()
  shutdown.add('window-preferences', () => Promise.reject(new Error('disk full')))
  // Given ahead of time, for the warning box that appears once the services have stopped.
  boxes.answer(0)

  shell.app.quit()
  // This quit comes while the first is still being confirmed. If it joined that one, the failure
  // would be reported twice.
  shell.app.quit()
  answerCloseRequest(true)
  await settle()

  expect(boxes.shown.map(box => box.message)).toEqual(['退出时部分服务未能正常收尾'])
  expect(outcome()).toEqual(endedInOrder)
})

// The second quit sets a limit of 4000 ms. A step of 3000 ms ends in time, and the drafts after it
// are flushed. A step of 60,000 ms is cut off at 4000 by an exit, before the drafts get their
// turn.
test.each([
  ['a slow step finish', 3000, endedInOrder],
  ['a step that hangs have four seconds', 60_000, { ...endedInOrder, flushed: 0 }],
])('a second quit while the services stop lets %s', async (_, stepMs, expected) => {
  const { shell, shutdown, answerCloseRequest, outcome } = await aDesktop()
  shutdown.add('tray', () => new Promise(resolve => setTimeout(resolve, stepMs)))
  shell.app.quit()
  answerCloseRequest(true)
  await settle()

  shell.app.quit()
  await settle(2999)
  expect(outcome().ended).toBeUndefined()

  await settle(1001)
  expect(outcome()).toEqual(expected)
})

test('a new start doesn’t wait for a service that hangs', async () => {
  const { shell, shutdown, answerCloseRequest, outcome } = await aDesktop()
  shutdown.add('tray', () => new Promise(() => {}))
  shell.app.quit()
  answerCloseRequest(true)
  // A single quit sets no limit, so even a minute later the hanging step still holds the process.
  await settle(60_000)
  expect(outcome().ended).toBeUndefined()

  // A second instance during a quit opens no window but starts the four-second limit.
  shell.app.events.emit('second-instance')
  await settle(4000)

  expect(outcome().ended).toBe(0)
})

test('a failure while asking leaves the application running', async () => {
  const { shell, runningWork, answerCloseRequest, outcome } = await aDesktop()
  // The probe rejects before anything was stopped. As quitting is still false, the failure is only
  // logged, with no box and no new quit.
  runningWork.add('office', () => Promise.reject(new Error('gone')))

  shell.app.quit()
  answerCloseRequest(true)
  await settle()

  expect(outcome()).toEqual(stillRunning)
})

test('a system shutdown asks nobody', async () => {
  const { shell, outcome } = await aDesktop()
  shell.shutDownSystem()
  await settle()
  // The services stop in order as for a normal quit, and only the phase tells the two apart.
  expect(outcome()).toEqual({ ...endedInOrder, phase: 'osEnding' })
})

test('a system shutdown gives a hanging step four seconds', async () => {
  const { shell, shutdown, outcome } = await aDesktop()
  shutdown.add('tray', () => new Promise(() => {}))

  shell.shutDownSystem()
  await settle(3999)
  expect(outcome().ended).toBeUndefined()

  await settle(1)
  expect(outcome().ended).toBe(0)
})

test('a session end that is called off ends with the user’s return', async () => {
  const { shell, outcome } = await aDesktop()
  // The fixture leaves the window focused, so it has to lose the focus first for the later focus
  // to be a return.
  shell.window.blur()

  // This event only changes the phase. No service stops yet, which is why the way back to running
  // is still open.
  shell.window.events.emit('query-session-end')
  expect(outcome().phase).toBe('osEnding')
  shell.window.focus()

  expect(outcome()).toEqual(stillRunning)
})

test('a yes that comes after the system has begun to end the session stops nothing by itself', async () => {
  const { shell, answerCloseRequest, outcome } = await aDesktop()
  shell.app.quit()

  shell.window.events.emit('query-session-end')
  // The yes arrives when the phase is already osEnding, so the drafts stay unflushed and the
  // process goes on until the system really shuts down.
  answerCloseRequest(true)
  await settle()

  expect(outcome()).toEqual({ ...stillRunning, phase: 'osEnding' })
})

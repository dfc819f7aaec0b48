/*
 * Exercises the taking of turns between agent and user through `aDrivenTab`, where the agent
 * already holds a tab. Most steps emit page events or send requests and then look at the lease,
 * the answer or the error code. Time is moved by hand with `pass`, except in the frame test, which
 * needs real timers. The last test calls `drawPointerOverlay` directly, without a browser.
 */
import sharp from 'sharp'
import { expect, test, vi } from 'vitest'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { drawPointerOverlay } from './driving/pointer-overlay.ts'
import { aDrivenTab } from './hand-over.fixture.ts'

/**
 * Even with 0 it lets promises that are already due run on, which pauses started without waiting
 * need.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
const click = { type: 'mouseDown', button: 0, x: 5, y: 5 } as const
const key = (type: 'keyDown' | 'keyUp') => ({ type, key: 'a', isComposing: false })

test('the tab that the agent drives is locked and read-only for the user, whose view it leaves alone', async () => {
  const { act, activeTab, asAgent, control, page, tabId } = await aDrivenTab()
  // The agent has opened its tab, yet the user still has the start tab in front; a popup of the
  // agent's page does not change that either.
  expect((await activeTab())?.kind).toBe('start')
  expect(page.placement.locked).toBe(true)
  page.openPopup('https://a.org/popup')
  expect((await activeTab())?.kind).toBe('start')
  await act({ kind: 'activate', tabId })
  // `activate` has just been accepted on the locked tab. `reload` is refused because of the lock,
  // `clearData` because some task is driven.
  for (const refused of [{ kind: 'reload', tabId }, { kind: 'clearData' }] as const) {
    await expect(act(refused)).rejects.toMatchObject({ code: 'BROWSER_READ_ONLY' })
  }

  await asAgent({ kind: 'agentControl' })
  // The same request that was refused above now goes through.
  await act({ kind: 'reload', tabId })
  expect(control.lease.phase).toBe('human')
  expect(page.placement.locked).toBe(false)
  // Under the user's control the agent may no longer navigate, but can still ask for the state.
  await expect(asAgent({ kind: 'navigate', tabId, url: 'b.org' })).rejects.toThrow('HUMAN_CONTROL')
  expect((await asAgent({ kind: 'state' })).control).toBe('human')
})

type Setting = Awaited<ReturnType<typeof aDrivenTab>>
const prompt = { kind: 'prompt', url: 'https://a.org/', message: '名字？', defaultValue: '' } as const
/**
 * The promise stays open until the question is answered, so a test that only needs the question
 * must not await it.
 */
const ask = ({ page }: Setting) => page.partition.options.answerDialog?.(prompt, page, new AbortController().signal)

// Each row gives the detail expected in the lease and the event that should bring it about.
test.for<[string, (setting: Setting) => unknown]>([
  ['名字？', setting => void ask(setting)],
  ['网页进程已退出，请刷新重试。', ({ page }) => page.crash()],
  ['网页工具已在设置中停用。', ({ browser }) => browser.setAgentToolsEnabled(false)],
  ['任务标识已更新，请确认后继续。', ({ browser }) => browser.renameTask('task', 'thread')],
])('the user gets the tab with “%s”', async ([detail, happen]) => {
  const setting = await aDrivenTab()
  happen(setting)
  await pass()
  expect(setting.control.lease).toMatchObject({ phase: 'human', detail })
})

test('a page’s dialogs are questions of its task, five in ten seconds', async () => {
  const setting = await aDrivenTab()
  for (let count = 0; count < 5; count++) {
    const asked = ask(setting)
    await pass()
    // Only the first is accepted. The declined ones use up the allowance just the same, so the
    // sixth is turned down without a question.
    await setting.answer(count === 0)
    expect(await asked).toMatchObject({ accepted: count === 0 })
  }
  expect(await ask(setting)).toEqual({ accepted: false })
  expect((await setting.state()).notice).toBe('网站对话框过于频繁，已暂停本次请求。')
})

test('a hand-over that was stored comes back as the user’s', async () => {
  const { browser, state, records, tabId } = await aDrivenTab()
  await browser.close()
  // Closing leaves the stored lease in the agent's phase; it becomes the user's only when the task
  // is opened again.
  expect(records.get('anna/task')?.collaboration).toMatchObject({ phase: 'agent' })
  expect(await state()).toMatchObject({ control: 'human', executionId: tabId, lease: { reason: 'recovery' } })
})

test('an input is confirmed when the page sees that very one in time; a pause lets only releases through', async () => {
  const { driver, control, page } = await aDrivenTab()
  const deliver = (seen: typeof click | { x: number }) => async () => page.events.emit('input', { ...click, ...seen })
  expect(await driver.agentInput(page, click, deliver(click))).toMatchObject({ input_delivery: 'observed' })
  // The page reports x 6 where 5 was sent, so the input stays pending and blocks the next one
  // until 150 ms have passed.
  const astray = driver.agentInput(page, click, deliver({ x: 6 }))
  await expect(driver.agentInput(page, click, deliver(click))).rejects.toThrow('INPUT_ALREADY_PENDING')
  await pass(150)
  // The refused input in between took no number, hence 2.
  expect(await astray).toMatchObject({ sequence: 2, input_delivery: 'unconfirmed' })

  // A command that never finishes keeps the lease in `pausing`, the phase in which releases are
  // still let through.
  void driver.trackCommand(page, new Promise(() => {}))
  void control.pauseQuietly('user_pause')
  const press = (type: 'keyDown' | 'keyUp') =>
    driver.agentInput(page, key(type), async () => page.events.emit('input', key(type)))
  await expect(press('keyDown')).rejects.toThrow('HUMAN_CONTROL')
  expect(await press('keyUp')).toMatchObject({ input_delivery: 'observed' })
  await pass(6000)
})

test('a resume waits for a second of quiet, whatever the clock says, and gives up on a key that stays down', async () => {
  const { driver, control, page } = await aDrivenTab()
  const { operationId } = await control.pause()
  const waited = async (ms: number) => {
    const waiting = driver.waitForResumeInput('task', operationId).then(() => 'idle', messageOf)
    await pass(ms)
    // Yields `waiting` if the resume has not been settled after the given time.
    return Promise.race([waiting, 'waiting'])
  }
  page.events.emit('input', key('keyDown'))
  expect(await waited(1500)).toBe('USER_INTERACTING')
  page.events.emit('input', key('keyUp'))
  // An hour back on the system clock must not matter to the quiet second.
  vi.setSystemTime(Date.now() - 3_600_000)
  expect(await waited(900)).toBe('waiting')
  // 900 and 200 ms make 1100 since the key was released, just over the 1000 required.
  expect(await waited(200)).toBe('idle')
})

test('a frame shows the pointer, and only while the user looks at that tab; repeated failures are logged sparsely', async () => {
  const { driver, control, page, tabId, act } = await aDrivenTab()
  // The pictures are really made by sharp, whose work does not depend on faked time.
  vi.useRealTimers()
  const log = vi.spyOn(console, 'info').mockImplementation(() => {})
  // Twice the CSS size given below, so that scaling is tested as well.
  page.capture = () =>
    sharp({ create: { width: 80, height: 40, channels: 3, background: 'white' } })
      .png()
      .toBuffer()
  driver.frames.pointerForFrame = () => ({ x: 10, y: 10, cssWidth: 40, cssHeight: 20 })
  const capture = () => driver.frames.captureDisplayedFrame({ taskId: 'task', epoch: control.lease.epoch })
  // Of 19 failures the first and the tenth are logged; the twentieth would be the next.
  for (let count = 0; count < 19; count++) await expect(capture()).rejects.toMatchObject({ code: 'FRAME_TAB_CHANGED' })
  expect(log.mock.calls.map(([, record]) => record.count)).toEqual([1, 10])

  await act({ kind: 'activate', tabId })
  const png = Buffer.from((await capture()).image.split(',')[1] ?? '', 'base64')
  // The pointer at CSS 10, 10 falls on pixel 20, 20.
  const centre = await sharp(png).extract({ left: 20, top: 20, width: 1, height: 1 }).raw().toBuffer()
  expect([...centre]).toEqual([10, 130, 120, 255])
  // Passes the first checks before the pause begins, so only the check after the picture can
  // reject it.
  const overtaken = capture()
  await control.pause()
  await expect(overtaken).rejects.toMatchObject({ code: 'FRAME_PHASE_CHANGED' })
  log.mockRestore()
})

test('a mark at the edge is clipped, and a pointer beyond it refused', () => {
  const image = { width: 40, height: 40, pixels: new Uint8Array(40 * 40 * 4) }
  const mark = { y: 20, cssWidth: 40, cssHeight: 40 }
  const { pixels } = drawPointerOverlay(image, { ...mark, x: 39 })
  // Four bytes make a pixel and 40 pixels a row: byte 100 belongs to pixel 25, column 25.
  const markedColumns = new Set([...pixels.keys()].filter(at => pixels[at]).map(at => (at >> 2) % 40))
  // The arm reaches 14 to the left of 39. Marks that ran over the right edge would show up in
  // column 0.
  expect(Math.min(...markedColumns)).toBe(25)
  expect(() => drawPointerOverlay(image, { ...mark, x: 40 })).toThrow('POINTER_OUT_OF_CAPTURE')
})

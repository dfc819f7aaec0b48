/*
 * Tests how guests end and what goes on without them: guests that are killed, hang or are closed
 * early, a window that loses its page, and the death of Chromium. Calls that can't finish and
 * listeners are set up first, then the ending is caused, and then the tests look at the rejected
 * calls, the events and whether new guests can be made. Tests about hanging fake `setInterval`
 * alone, so the shell's periodic checks can be hurried while pages and the other timers run in
 * real time.
 */
import { setImmediate, setTimeout as sleep } from 'node:timers/promises'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { processesNaming } from '../../../tests/support/machine/processes.ts'
import type { DialogAnswer, Guest, GuestDownload } from '../../index.ts'
import { sharedShell } from '../running-shell.fixture.ts'
import { eventually, nextEvent, recordEvents } from '../waiting.fixture.ts'
import { TestGuests, titleBecomes } from './guests.fixture.ts'
import { TestWeb } from './web.fixture.ts'

const running = sharedShell()
const guests = new TestGuests(running)
const web = new TestWeb()

const never = 'new Promise(() => {})'

/** Chromium names the process of a target only in a trace. */
async function processOf(guest: Guest): Promise<number> {
  const driver = await guest.attachDebugger()
  // A page's main frame has the same id as its target, so this id picks the guest's own entry out
  // of the frames in the trace.
  const { targetInfo } = (await driver.send('Target.getTargetInfo')) as { targetInfo: { targetId: string } }
  const found = deferred<number>()
  driver.events.on('message', (_method, params) => {
    type Trace = { value?: { args?: { data?: { frames?: { frame: string; processId: number }[] } } }[] }
    const frames = (params as Trace).value?.flatMap(event => event.args?.data?.frames ?? [])
    const own = frames?.find(({ frame }) => frame === targetInfo.targetId)
    if (own) found.resolve(own.processId)
  })
  await driver.send('Tracing.start', { categories: '-*,disabled-by-default-devtools.timeline' })
  // The recorded events may come only after this command has been answered, so the result is
  // awaited through `found` and not read here.
  await driver.send('Tracing.end')
  // Detaching frees the guest for another debugger, as it takes only one at a time.
  return found.promise.finally(() => driver.detach())
}

describe('a guest', () => {
  test.each([
    ['reload', (guest: Guest) => guest.reload()],
    ['load', (guest: Guest) => guest.load(guest.state.url)],
  ])('that is killed is reported and revived by %s, while the window and other guests go on', async (_way, revive) => {
    const partition = await guests.partition()
    // The two guests show different sites, so that each has a process of its own and killing one
    // spares the other.
    const killed = await guests.openIn(partition, web.page('<title>Revived</title>', 'a'))
    const other = await guests.openIn(partition, web.page('', 'b'))
    const undisturbed = [
      recordEvents(running.window.events, 'page-destroyed', 'navigation'),
      recordEvents(other.events, 'crashed', 'destroyed'),
    ]
    // `catch(String)` is attached at once, so the rejection isn't left unhandled while the test
    // waits for the crash. It also turns the error into text to compare.
    const waiting = killed.evaluate(never).catch(String)
    const crashed = nextEvent(killed.events, 'crashed')

    process.kill(await processOf(killed), 'SIGKILL')

    await crashed
    expect(await waiting).toContain('crashed')
    await expect(killed.capture()).rejects.toThrow('crashed')
    expect(await other.evaluate('1 + 1')).toBe(2)
    expect(await running.inPage(() => 1 + 1)).toBe(2)
    revive(killed)
    await nextEvent(killed.events, 'loaded')
    expect(await killed.evaluate('document.title')).toBe('Revived')
    expect(undisturbed).toEqual([[], []])
  })

  test('that is closed at any moment of its making leaves the window alive', async () => {
    const endings = recordEvents(running.window.events, 'page-destroyed', 'navigation')
    // Sixteen rounds close the partition 0, 5, 10 and so on up to 75 ms after the guest was
    // created, so that the closing falls into different stages of its making.
    for (let afterMs = 0; afterMs < 80; afterMs += 5) {
      const partition = await guests.partition({ lasting: false, contentPolicy: "worker-src 'none'" })
      partition.createGuest().setVisible(true)
      await sleep(afterMs)
      await partition.close()
    }
    const next = await guests.open(web.page())
    expect(await next.evaluate('1 + 1')).toBe(2)
    expect(endings).toEqual([])
  })

  test('that hangs is reported, and closing it ends its process', async () => {
    vi.useFakeTimers({ toFake: ['setInterval'] })
    onTestFinished(() => void vi.useRealTimers())
    const guest = await guests.open(web.page())
    const pid = await processOf(guest)
    const heard = recordEvents(guest.events, 'unresponsive')
    const hanging = guest.evaluate('while (true);').catch(String)

    await eventually(() => {
      // Every attempt moves the fake clock on by another 20 seconds, while the page gets into its
      // loop in real time.
      vi.advanceTimersByTime(20_000)
      expect(heard).not.toEqual([])
    })
    // Real timers return before the closing, so that an interval started from here on doesn't hang
    // on a clock that stands still.
    vi.useRealTimers()

    expect(await guest.requestClose()).toBe(true)
    expect(await hanging).toContain('gone')
    // The process is looked up by its pid among those that name this shell's folder, and polled
    // because it may outlive the answer to `requestClose`.
    await eventually(async () =>
      expect(await processesNaming(running.folder)).not.toContainEqual(expect.objectContaining({ pid })),
    )
  })

  test('that hangs for a while is reported, and so is its recovery', async () => {
    vi.useFakeTimers({ toFake: ['setInterval'] })
    onTestFinished(() => void vi.useRealTimers())
    const guest = await guests.open(web.page())
    const heard = recordEvents(guest.events, 'unresponsive', 'responsive')
    // The page is busy for 1.5 real seconds, which the fake clock here doesn't shorten.
    const busy = guest.evaluate('for (const end = Date.now() + 1500; Date.now() < end; );')

    // The leap happens while the page is still busy. The event is expected right after it without
    // waiting, so it has to be told while the timers are being advanced.
    vi.advanceTimersByTime(20_000)
    expect(heard).toEqual(['unresponsive'])
    await busy
    await eventually(() => expect(heard).toEqual(['unresponsive', 'responsive']))
  })

  test('that waits for a dialog or for a slow server is not taken to hang', async () => {
    vi.useFakeTimers({ toFake: ['setInterval'] })
    onTestFinished(() => void vi.useRealTimers())
    const asked = deferred()
    const answer = deferred<DialogAnswer>()
    const guest = await guests.open(web.page(), {
      answerDialog() {
        asked.resolve()
        return answer.promise
      },
    })
    const heard = recordEvents(guest.events, 'unresponsive')

    const alerted = guest.evaluate('alert()')
    await asked.promise
    // This is three times the leap that reveals a hang in the tests above. A page with an open
    // alert runs no script either, yet it must not be reported.
    vi.advanceTimersByTime(60_000)
    answer.resolve({ accepted: true })
    await alerted
    // The route never responds, so the load stays at its start.
    guest.load(web.route(() => {}))
    await nextEvent(guest.events, 'navigation-started')
    vi.advanceTimersByTime(60_000)

    expect(heard).toEqual([])
  })

  test('that is closed before its page has come tells nothing else, and the next one gets its own page', async () => {
    const partition = await guests.partition()
    const hasty = partition.createGuest()
    const heard = recordEvents(hasty.events, 'changed', 'navigated', 'destroyed')
    hasty.load(web.page())
    const asked = hasty.evaluate('1')

    hasty.close()

    await expect(asked).rejects.toThrow('gone')
    const many = await Promise.all([0, 1, 2, 3].map(at => guests.openIn(partition, web.page(`<title>${at}</title>`))))
    // Guest n has the title n and the width 100 + n, so the width less the title is 100 in each,
    // such as 102 - 2. Any other result means that pages or bounds went to the wrong guest.
    for (const [at, guest] of many.entries()) guest.setBounds({ x: 0, y: 0, width: 100 + at, height: 100 })
    const looks = () => Promise.all(many.map(guest => guest.evaluate('innerWidth - document.title')))
    await eventually(async () => expect(await looks()).toEqual([100, 100, 100, 100]))
    expect(heard).toEqual(['destroyed'])
  })
})

test('guests and pop-ups that come while the main process is busy are recognised, and the rules still hold', async () => {
  const allowed = web.page('<title>Allowed</title>', 'b')
  const refused = web.page('', 'c')
  const partition = await guests.partition({ allowPopup: ({ url }) => url === allowed })
  const opener = await guests.openIn(partition, web.page())
  const opened = nextEvent(opener.events, 'popup')
  // The timer lets the evaluation return first. The pop-ups then open after about 100 ms, within
  // the second for which this thread is blocked below.
  await opener.evaluate(`setTimeout(() => ['${refused}', '${allowed}'].forEach(url => open(url, '', 'noopener')), 100)`)
  const opening = guests.openIn(partition, web.page('<title>Late</title>'))

  // One turn of the event loop passes first, so that what has just been asked for can get under
  // way before the thread stops.
  await setImmediate()
  // Blocks the thread for a full second: the value stays 0 and nobody wakes the waiter, so the
  // wait runs into its timeout.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1000)

  expect((await opening).state.title).toBe('Late')
  await titleBecomes((await opened)[0], 'Allowed')
  // It isn't enough that the refused pop-up doesn't appear: its address must not have been
  // requested at all.
  expect(web.requestFor(refused)).toBeUndefined()
})

describe('all guests are lost, and new ones can be made', () => {
  test.each<[string, () => unknown]>([
    ["when the window's page reloads", () => running.window.reload()],
    ["when the window's page dies", async () => crashWindow()],
    ['when Chromium dies', async () => process.kill(await running.chromiumPid(), 'SIGKILL')],
  ])('%s', async (_case, happen) => {
    const asked = deferred<AbortSignal>()
    const partition = await guests.partition({
      answerDialog: (_question, _guest, signal) => new Promise(() => asked.resolve(signal)),
    })
    const idle = await guests.openIn(partition, web.page())
    const frozen = await guests.openIn(partition, web.page('', 'b'))
    const detached = nextEvent((await idle.attachDebugger()).events, 'detached')
    // One guest waits for a promise that never settles, the other in an alert that its rule never
    // answers. Both calls can therefore end only with the loss of their guests, and `allSettled`
    // takes up the rejections whenever they come.
    const calls = Promise.allSettled([idle.evaluate(never), frozen.evaluate('alert()')])
    const signal = await asked.promise
    const endings = Promise.all([idle, frozen].map(guest => nextEvent(guest.events, 'destroyed')))
    // Listened for before the ending is caused, since the window's page may be back before the
    // other checks are done.
    const isBack = nextEvent(running.window.events, 'dom-ready')

    await happen()

    expect(await endings).toEqual([['lost'], ['lost']])
    expect((await calls).map(({ status }) => status)).toEqual(['rejected', 'rejected'])
    expect(signal.aborted).toBe(true)
    await Promise.all([detached, isBack])
    expect((await guests.openIn(partition, web.page('<title>Again</title>'))).state.title).toBe('Again')
  })

  async function crashWindow(): Promise<void> {
    const page = await running.pageAt('/index.html')
    const session = await page.context().newCDPSession(page)
    // The page may never answer the command that crashes it, so the call isn't awaited and its
    // failure is dropped.
    session.send('Page.crash').catch(() => {})
  }
})

test('a download that Chromium takes with it is interrupted', async () => {
  const begun = deferred<GuestDownload>()
  const guest = await guests.open(web.page(), {
    placeDownload(download) {
      begun.resolve(download)
      return `${running.folder}/file`
    },
  })
  // The response is never ended, so the download is still under way when Chromium is killed.
  guest.load(
    web.route((_request, response) => response.writeHead(200, { 'content-type': 'application/zip' }).write('PK')),
  )
  const ended = nextEvent((await begun.promise).events, 'ended')
  const isBack = nextEvent(running.window.events, 'dom-ready')

  process.kill(await running.chromiumPid(), 'SIGKILL')

  expect(await ended).toEqual(['interrupted'])
  await isBack
})

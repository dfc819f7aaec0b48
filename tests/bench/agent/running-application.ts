// The built application in its window, against the local services and the scripted model.

import { mkdtemp, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { emptyDesktopState } from '../../../main/sessions/state/desktop-state.ts'
import { Installation } from '../../support/installation.ts'
import { signIn } from '../../support/person.ts'
import { steps, TestServices } from '../../support/services.ts'
import { type Figure, median } from '../measuring/figure.ts'
import { inspectable, longestStretchMs } from '../measuring/main-thread.ts'
import { duringRun, inWindow } from '../measuring/runs.ts'
import { act, untilAllEnded } from '../measuring/workbench-calls.ts'
import { storeSessions } from './stored-sessions.ts'

/**
 * Each message gives one sample, and the figure is the median of them.
 */
const messages = 15
/**
 * The figure's name says five in words, so the two have to change together.
 */
const sessions = 5
const sentence = '样本的测序质量合格，各泳道的读段数与质量分布一致，可以进入比对。'
/** Ten seconds, at 300 pieces a second. */
const longAnswer = Array.from({ length: 500 }, () => [steps.say(sentence), steps.silence(20)]).flat()

/**
 * Both values are taken in a single run, and they are yielded only once that run is over, so
 * nothing that the consumer does between figures falls into a measurement.
 */
export async function* inRunningApplication(): AsyncIterable<Figure> {
  const services = await TestServices.start()
  const installation = await Installation.create({
    serviceOrigin: services.origin,
    env: inspectable,
  })
  try {
    const run = installation.launch()
    const { firstTokenMs, stretchMs } = await duringRun(run, () =>
      inWindow(installation, async page => {
        await signIn(page, services.trial)
        await startSession(page, installation)
        // Comes before the streams are started, so these sends have just the one idle session
        // beside them and don't compete with five answers.
        const firstTokenMs = await timeFirstTokens(page, services)
        return {
          firstTokenMs,
          stretchMs: await longestStretchMs(installation, run, () => streamAtOnce(page, services)),
        }
      }),
    )
    const name = "from a send to its first token in the page, the local gateway's own time included"
    yield { name, value: firstTokenMs, unit: 'ms', goal: { atMost: 100 } }
    yield {
      name: 'longest stretch of the main thread while five sessions stream',
      value: stretchMs,
      unit: 'ms',
      goal: { atMost: 50 },
    }
  } finally {
    // The application goes before the services that it talks to.
    await installation.remove()
    await services.close()
  }
}

/**
 * Needs an installation in which someone has signed in, since the account's folder must exist to
 * be read. Only what goes into the store's database stays: the desktop state passed along is a
 * fresh one that is dropped afterwards.
 */
export async function storeProject({ userData, folder }: Installation, sessionsEach: number): Promise<void> {
  const homeRoot = join(userData, 'divur-accounts')
  // Takes the first folder listed, so it expects a single account. With none, the key is empty and
  // the home would be the accounts folder itself.
  const [accountKey = ''] = await readdir(homeRoot)
  const place = {
    home: join(homeRoot, accountKey),
    folder: await mkdtemp(join(folder, 'project-')),
    data: emptyDesktopState(),
  }
  await storeSessions(place, { projects: 1, sessionsEach })
}

/** A first task, which starts the session's runtime. */
export async function startSession(page: Page, installation: Installation): Promise<void> {
  // Has to be answered before storeProject, which reads the account's folder from the disk.
  await act(page, { kind: 'homeSnapshot' })
  await storeProject(installation, 1)
  // The project was written behind the application's back, so the page is loaded anew to show it.
  // Its button is then found by pattern, whatever the project is called.
  await page.reload()
  await page.getByRole('button', { name: /^展开「.+」的会话/ }).click()
  await page.getByRole('textbox', { name: '描述你的科研任务' }).fill('你好')
  await page.getByRole('button', { name: '发送任务' }).click()
  // Waits for the session's view first, so that the wait for ended turns doesn't begin before
  // there is a task.
  await page.locator('.vrd-agent-composer').waitFor()
  await untilAllEnded(page)
}

/**
 * Sends one message after another in the open session and times each inside the page, so that the
 * round trip between the test and the page isn't counted. A turn has to end before the next
 * message is sent.
 */
async function timeFirstTokens(page: Page, { model }: TestServices): Promise<number> {
  const samples = []
  for (let count = 0; count < messages; count++) {
    // Differs in each round, as the page compares the last item's text with it: the t0 left over
    // from the first round can't pass for the t1 of the second.
    const token = `t${count}`
    const seen = deferred()
    // After the token the answer is held open until the page has reported it, so the end of the
    // turn can't fall into the sample.
    model.next([steps.say(token), steps.silence(seen.promise)])
    const sessionId = (await act(page, { kind: 'snapshot' })).sessionId ?? ''
    await act(page, { kind: 'draft', sessionId, text: sentence })
    samples.push(await page.evaluate(sendAndWaitFor, { sessionId, token }))
    seen.resolve()
    await untilAllEnded(page)
  }
  return median(samples)
}

/**
 * Opens the sessions one by one but lets them stream together. Throws if an answer has stopped
 * short, since a stream that broke off would make the main thread look idler than it is.
 */
export async function streamAtOnce(page: Page, { model }: TestServices): Promise<void> {
  const allStarted = deferred()
  for (let count = 0; count < sessions; count++) {
    // Every answer begins with a silence that lasts until the shared promise resolves, so the
    // first session waits for the fifth.
    model.next([steps.silence(allStarted.promise), ...longAnswer])
    const sessionId = (await act(page, { kind: 'sessionNew' })).sessionId ?? ''
    await act(page, { kind: 'draft', sessionId, text: sentence })
    await act(page, { kind: 'send', sessionId })
  }
  allStarted.resolve()
  await untilAllEnded(page)
  // The snapshot holds the items of one session and a row for each. So the text is checked for
  // that one, and the others by their status; a missing state or an empty list counts as not
  // whole.
  const { sessions: rows, state } = await act(page, { kind: 'snapshot' })
  const isWhole = state?.items.at(-1)?.text?.endsWith(sentence) && rows.every(({ status }) => status === 'completed')
  if (!isWhole) throw new Error('Not every session has streamed to its end')
}

/** Runs in the page, so it can use nothing else of this file. */
function sendAndWaitFor({ sessionId, token }: { sessionId: string; token: string }): Promise<number> {
  const start = performance.now()
  return new Promise(resolve => {
    // Subscribes before sending, so that no change is missed. The events only prompt a new
    // snapshot, and the time of that call is part of the sample.
    const unsubscribe = window.desktop.onWorkbench(async () => {
      const view = await window.desktop.workbench({ kind: 'snapshot' })
      // The text must equal the token exactly. A failed snapshot, or one that still ends in the
      // user's message, is passed over until the next event.
      if (!view.ok || view.value.state?.items.at(-1)?.text !== token) return
      // Handlers may overlap, as each awaits its own snapshot. Only the first call to resolve
      // counts.
      resolve(performance.now() - start)
      unsubscribe()
    })
    void window.desktop.workbench({ kind: 'send', sessionId })
  })
}

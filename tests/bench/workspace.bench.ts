/*
 * Measures typing beside a long conversation, long stretches of work in a sidebar of 2,000
 * sessions, and switching between open sessions. The first two share a browser, with a page each
 * that is closed at the end. Switching follows only when that browser has been closed, so it does
 * not compete for the machine.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, chromium } from 'playwright-core'
import { signedIn } from '../../renderer/shell/desktop.fixture.ts'
import { aLongConversation } from '../../renderer/workspace/conversation/long-conversation.fixture.ts'
import { manyProjects } from '../../renderer/workspace/sidebar/many-projects.fixture.ts'
import { installedChromium } from '../support/window/driven-chromium.ts'
import { type Figure, median } from './measuring/figure.ts'
import { MeasuredWindow } from './measuring/measured-window.ts'
import { withStoredSessions } from './measuring/opened-sessions.ts'

const sentence = 'Compare the weights of the two groups of mice. '
const keyDelayMs = 80
/** Long enough for a draft to be saved. */
const restMs = 2000

export default async function* bench(): AsyncIterable<Figure> {
  const browser = await chromium.launch({ executablePath: installedChromium() })
  try {
    yield* typing(browser)
    yield* sidebar(browser)
  } finally {
    await browser.close()
  }
  yield await switching()
}

async function* typing(browser: Browser): AsyncIterable<Figure> {
  const window = await MeasuredWindow.onWorkspace(browser)
  const { page, manager } = window
  await window.show('s2', aLongConversation(500), '第 500 个结论')
  await page.locator('.vrd-agent-composer textarea').click()
  const sentenceMs = []
  for (let round = 0; round < 3; round++) {
    // Leaves the saving of the previous round's draft outside the next measurement.
    await sleep(restMs)
    sentenceMs.push(await window.workMs(() => page.keyboard.type(sentence, { delay: keyDelayMs })))
  }
  // Keys that went elsewhere would cost little and make the figure look good.
  if (!manager.drafts.s2?.startsWith(sentence)) throw new Error('The keys did not reach the draft')
  // The sentence has 47 characters, so 188 ms of work come to 4 ms a key.
  const value = median(sentenceMs) / sentence.length
  yield { name: 'a key in the composer, with 5,000 items open', value, unit: 'ms', goal: { atMost: 8 } }
  await page.close()
}

async function* sidebar(browser: Browser): AsyncIterable<Figure> {
  const { fake, manager } = manyProjects(200, 10)
  const window = await MeasuredWindow.onHome(browser, manager)
  const { page } = window
  const row = (name: string) => page.locator('.vrd-session-entry', { hasText: name })
  // The steps run in the order written here, and each starts from what the one before left:
  // scrolling and searching need the workspace that the second step opens.
  const steps = {
    // Another account gets a new sidebar and remembers no list. The page's own start is in the window's bench.
    'opens on the home page': async () => fake.changeAccount(signedIn(2)),
    'opens with the workspace': () => window.goToWorkspace(),
    async scrolls() {
      await page.locator('.vrd-projects-scroll').evaluate(scrollToEnd)
      // Projects and sessions count from 0, so this is the last row of 200 projects with 10
      // sessions each.
      await row('p199-9').waitFor()
    },
    async searches() {
      await page.locator('[aria-label="搜索项目与会话"]').click()
      await page.keyboard.type('p187-8', { delay: 2 * keyDelayMs })
      await row('p187-8').waitFor()
    },
  }

  // The lists are read one after another, however long that takes on this machine.
  async function untilAtRest() {
    // Ends when a whole pause has brought no new request. Counts of 5, 9 and 9 take two pauses;
    // the -1 ensures at least one.
    for (let asked = -1; asked !== fake.asked('vrd:workbench').length; await sleep(restMs)) {
      asked = fake.asked('vrd:workbench').length
    }
  }

  await row('p0-0').waitFor()
  await untilAtRest()
  // Watching begins only now, so the page's first load is not held against the first step.
  const stretches = await window.watchStretches()
  for (const [what, step] of Object.entries(steps)) {
    await step()
    await untilAtRest()
    const { length } = await stretches()
    yield {
      name: `a sidebar of 2,000 sessions ${what}: stretches over 50 ms`,
      value: length,
      unit: '',
      goal: { atMost: 0 },
    }
  }
  await page.close()
}

async function switching(): Promise<Figure> {
  const [times = []] = await withStoredSessions(1, async open => {
    const samples = []
    // Six rounds give twelve times. The first two are dropped, so the median rests on ten.
    for (let round = 0; round < 6; round++) samples.push(await open('large'), await open('small'))
    // The first round opens them.
    return samples.slice(2)
  })
  return { name: 'switching between two open sessions', value: median(times), unit: 'ms', goal: { atMost: 100 } }
}

/** Runs in the page, so it can use nothing else of this file. */
async function scrollToEnd(list: Element): Promise<void> {
  // scrollTop can be a fraction, so the sum may stay just short of the full height; the pixel of
  // tolerance keeps the loop from running forever.
  while (list.scrollTop + list.clientHeight < list.scrollHeight - 1) {
    list.scrollTop += 200
    // One step per frame makes the list draw the rows on the way, as a jump to the end would not.
    await new Promise(requestAnimationFrame)
  }
}

/*
 * Sets up a `ResearchBrowser` for tests on a fake shell, with storage in memory and a clock that
 * the test moves. Tests send requests through `act`, play the website through the fake pages that
 * `open` and `lastPage` return, and then look at the state, the stored records or the events. The
 * account, the records and the storage are handed out live, so a test can switch accounts or make
 * a write fail midway. Closing is arranged here and needs no call in the test.
 */
import { onTestFinished, vi } from 'vitest'
import type {
  BrowserAction,
  BrowserRecent,
  BrowserTaskRecord,
  BrowserTaskState,
  ResearchBrowserEvent,
} from '../../common/browser/index.ts'
import { systemClock } from '../../lib/pure/clock.ts'
import type { FakeGuest } from '../../shell/fake/guests.fixture.ts'
import { FakeShell } from '../../shell/fake-shell.fixture.ts'
import type { BrowserStorage, ResearchBrowserDependencies } from './dependencies.ts'
import { ResearchBrowser } from './research-browser.ts'

export const area = { x: 300, y: 100, width: 600, height: 400 }

/** Lets what waits for no timer happen. */
export const settle = () => vi.advanceTimersByTimeAsync(0)

/** The browser of Anna on the fake shell, with fake timers. The task `task` is open and on screen. */
export async function aBrowser(
  stored: Record<string, BrowserTaskRecord> = {},
  overrides: Partial<ResearchBrowserDependencies> = {},
) {
  // Comes before the browser is made, so that the timers it starts, such as the 500 ms owner
  // check, run on the fake clock.
  vi.useFakeTimers()
  const shell = new FakeShell()
  const window = shell.createWindow({ width: 1240, height: 820, minWidth: 640, minHeight: 650, preload: '' })
  window.show()
  // The key is read at each call, so assigning `account.key` switches the account under an open
  // browser.
  const account = { key: 'anna' }
  /** By account and task, as `anna/task`. */
  const records = new Map(Object.entries(stored).map(([taskId, record]) => [`anna/${taskId}`, record]))
  const visits: [accountKey: string, entry: BrowserRecent][] = []
  const storage: BrowserStorage = {
    // Loading hands out a copy, since the browser might otherwise change the stored record without
    // saving. It looks under the current account, while `save` files under the account it is
    // given.
    load: async taskId => structuredClone(records.get(`${account.key}/${taskId}`)),
    save: async (accountKey, taskId, record) => void records.set(`${accountKey}/${taskId}`, record),
    recents: async () => [],
    recordRecent: async (...visit) => void visits.push(visit),
  }
  let lastId = 0
  const newId = () => `id-${++lastId}`
  const browser = new ResearchBrowser({
    shell,
    window,
    storage,
    newId,
    clock: systemClock,
    accountKey: () => account.key,
    ...overrides,
  })
  // The browser closes while the timers are still fake, as it started its own on them.
  onTestFinished(async () => {
    await browser.close()
    vi.useRealTimers()
  })
  const events: ResearchBrowserEvent[] = []
  browser.events.on('event', event => events.push(event))

  const state = (taskId = 'task') => browser.action({ kind: 'state', taskId })

  async function act(action: BrowserAction & { requestId?: string }, taskId = 'task'): Promise<BrowserTaskState> {
    // Asking for the state first supplies the current epoch, without which other requests are
    // refused. It also opens the browser again after a close.
    return browser.action({ ...action, taskId, ownerEpoch: (await state(taskId)).ownerEpoch })
  }

  /** A new tab whose page has loaded. */
  async function open(url = 'https://a.org/', taskId = 'task'): Promise<{ tabId: string; page: FakeGuest }> {
    const { activeId } = await act({ kind: 'create', url }, taskId)
    const page = lastPage()
    page.finishLoad()
    return { tabId: activeId ?? '', page }
  }

  function lastPage(): FakeGuest {
    // The list keeps destroyed pages, so this is the newest page made, not necessarily one that
    // still lives.
    const page = shell.guests.all.at(-1)
    if (!page) throw new Error('No page was made')
    return page
  }

  // Opens the browser and the task. The event listener is already in place by now, so `events`
  // holds what this causes, too.
  await act({ kind: 'present', visible: true, obscured: false, bounds: area })
  return {
    browser,
    shell,
    window,
    account,
    storage,
    records,
    visits,
    events,
    state,
    act,
    open,
    lastPage,
    urls: async (taskId = 'task') => (await state(taskId)).tabs.map(({ url }) => url),
    activeTab: () => state().then(({ tabs, activeId }) => tabs.find(({ id }) => id === activeId)),
    shownPages: () => shell.guests.all.filter(page => page.placement.visible && !page.isDestroyed()),
    async answer(accepted: boolean, fields: { username?: string; password?: string } = {}) {
      return act({ kind: 'answer', challengeId: (await state()).challenge?.id ?? '', accepted, ...fields })
    },
  }
}

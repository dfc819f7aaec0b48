/*
 * Plays the desktop for a `BrowserChromeStore`, so that each test decides when a request is
 * answered and what is pushed in between. Starting the store sends the question for the state, so
 * a test's first `answer` goes to that one. The tests cover how answers and pushes are ordered,
 * how long errors and notices last, and how links are queued and retried.
 */
import { setImmediate as settle } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import type { BridgeResult } from '../../common/bridge/index.ts'
import type { BrowserTaskState, ResearchBrowserEvent, ResearchBrowserRequest } from '../../common/browser/index.ts'
import { asErrorCode } from '../../common/errors/index.ts'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { controlErrorApplies } from '../base/index.ts'
import { BrowserChromeStore, selectNotice } from './browser-chrome-store.ts'
import { aTaskState } from './task-state.fixture.ts'

/** Each request waits until the test answers it, oldest first. */
function aChrome() {
  const sent: ResearchBrowserRequest[] = []
  const waiting: ((result: BridgeResult<BrowserTaskState>) => void)[] = []
  const openedLinks: string[] = []
  let push = (_event: ResearchBrowserEvent) => {}
  const store = new BrowserChromeStore({
    taskId: 'task',
    linkOpened: ({ serial }) => openedLinks.push(serial),
    desktop: {
      researchBrowser(request) {
        const result = deferred<BridgeResult<BrowserTaskState>>()
        sent.push(request)
        waiting.push(result.resolve)
        return result.promise
      },
      onResearchBrowser(listener) {
        push = listener
        return () => {}
      },
    },
  })
  const end = store.start()
  onTestFinished(end)
  async function reply(result: BridgeResult<BrowserTaskState>): Promise<void> {
    // The first wait lets a request that is about to go out join `waiting`, and the second lets
    // the store take in the answer.
    await settle()
    waiting.shift()?.(result)
    await settle()
  }
  return {
    store,
    sent,
    openedLinks,
    end,
    push: (state: BrowserTaskState) => push({ kind: 'state', state }),
    answer: (value = aTaskState()) => reply({ ok: true, value }),
    refuse: (message: string) => reply({ ok: false, code: asErrorCode('INVALID_INPUT'), message }),
    // The store may keep an error that no longer applies, so it is judged against the present
    // task, not just read from the state.
    shownError: () => controlErrorApplies(store.state.error, store.state.task),
  }
}

test('nothing but the first question goes out before the state, a push wins over an older answer, and the end hides the page', async () => {
  const { store, sent, push, answer, end } = aChrome()
  expect(await store.send({ kind: 'home' })).toBe(false)
  push(aTaskState({ notice: 'pushed' }))
  // A state of another task is ignored, or it would replace the notice just pushed.
  push(aTaskState({ taskId: 'other' }))
  // The count of applied states was 0 when the question went out and is 1 after the push, so this
  // answer is passed over.
  await answer(aTaskState({ notice: 'answered' }))
  expect(store.state.task?.notice).toBe('pushed')

  end()
  expect(sent).toMatchObject([{ kind: 'state' }, { kind: 'present', visible: false, ownerEpoch: 'epoch' }])
})

test('a refusal stands until the user succeeds with something, or its tab is no longer shown', async () => {
  const { store, push, answer, refuse, shownError } = aChrome()
  await answer()
  expect(store.submitAddress('ftp://a.org')).toBe(false)
  // Asking for the state is not something the user did, so its success leaves the error standing.
  void store.send({ kind: 'state' })
  await answer()
  expect(shownError()).toBe('仅支持 HTTP 或 HTTPS 网址。')
  store.submitAddress('a.org')
  await answer()
  expect(shownError()).toBe('')

  store.actOnPage('reload')
  await refuse('不行')
  expect(shownError()).toBe('不行')
  // The refusal was scoped to the tab that was active then.
  push(aTaskState({ activeId: 'another' }))
  expect(shownError()).toBe('')
})

test('a notice that was dismissed stays away until there has been another', async () => {
  const { store, push, answer } = aChrome()
  await answer(aTaskState({ notice: 'a' }))
  // The text isn't the task's notice, so only the error goes and the notice below it comes to
  // light.
  store.dismiss('an error that covered it')
  expect(selectNotice(store.state)).toBe('a')
  store.dismiss('a')
  // Dismissing an error must not forget that `a` was dismissed.
  store.dismiss('a later error')
  expect(selectNotice(store.state)).toBeUndefined()
  // The first `a` is still the dismissed one. `b` clears that memory, so the next `a` counts as
  // new.
  const shown = ['a', 'b', 'a'].map(notice => {
    push(aTaskState({ notice }))
    return selectNotice(store.state)
  })
  expect(shown).toEqual([undefined, 'b', 'a'])
})

test('a tab that is refused its page says so in the tab where the user stays', async () => {
  const { store, answer, refuse, shownError } = aChrome()
  await answer()
  // The error is scoped to the active tab, not to `suspended`, which never gets shown.
  void store.send({ kind: 'activate', tabId: 'suspended' })
  await refuse('已达到网页保活上限')
  expect(shownError()).toBe('已达到网页保活上限')
})

test('a link is tried again under its own id, and of those that come during an attempt the newest is next', async () => {
  const { store, sent, openedLinks, answer, refuse } = aChrome()
  const open = (serial: string) => store.openLink({ taskId: 'task', url: `https://${serial}.org/`, serial })
  await answer()
  open('a')
  await refuse('不行')
  // The same serial asks for nothing new, so the failure stays and no request goes out.
  open('a')
  expect(store.state.linkFailed).toBe(true)

  store.retryLink()
  // The retry has to be under way before `b` comes, or it would find itself replaced and send
  // nothing.
  await settle()
  open('b')
  open('c')
  // This refuses the retry of `a`. As `c` is the newest link by now, `linkFailed` isn't set for
  // it.
  await refuse('不行')
  await answer()

  // The first request, for the state, is left out. `b` never went out, because `c` had replaced it
  // by the time its turn came.
  expect(sent.slice(1).map(({ requestId }) => requestId)).toEqual(['a', 'a', 'c'])
  expect(openedLinks).toEqual(['c'])
  expect(store.state.linkFailed).toBe(false)
})

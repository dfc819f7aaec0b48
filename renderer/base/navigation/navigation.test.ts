/*
 * Runs whole navigations through the router, the guards and the queue, and watches the path, the
 * failures and the counter. Several cases hold a guard's first answer open, act while it waits and
 * then settle it, which fixes the order of events without timers.
 */
import { expect, test, vi } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { createNavigation } from './navigation.ts'

function aWindow() {
  const navigation = createNavigation('/home')
  const failures: string[] = []
  navigation.onNavigationGuardFailure(text => failures.push(text))
  return { ...navigation, failures, path: () => navigation.router.state.location.pathname }
}

/** A guard whose first asking waits for the test; later ones agree at once. */
function aQuestion() {
  // `asked` resolves once the guard has been called, so a test that awaits it knows that its next
  // step falls in the middle of the question.
  const asked = deferred()
  const answer = deferred<boolean>()
  const guard = vi
    .fn(async () => true)
    .mockImplementationOnce(() => {
      asked.resolve()
      return answer.promise
    })
  return { guard, asked: asked.promise, answer }
}

test('moves through a history in which a new page drops what lay ahead', async () => {
  const { navigate, router, path } = aWindow()
  await navigate('/login?returnTo=%2Fplans#top', { state: { desktopTaskStatus: 1 } })
  expect(router.state.location).toEqual({
    pathname: '/login',
    search: '?returnTo=%2Fplans',
    state: { desktopTaskStatus: 1 },
  })

  // After the first two steps the history is /home, /plans, /library. The third -1 would pass its
  // beginning and is ignored. /billing, opened from /home, drops the other two, so the last 1
  // finds nothing ahead.
  const steps = [['/plans', true], ['/library'], [-1], [-1], [-1], [2], [-2], ['/billing'], [1]] as const
  const visited = []
  for (const [target, replace] of steps) {
    await navigate(target, { replace })
    visited.push(path())
  }
  expect(visited.join(' ')).toBe('/plans /library /plans /home /home /library /home /billing /billing')
})

test('asks leave guards before switch guards, and stops at the first refusal without a word', async () => {
  const window = aWindow()
  const asked: string[] = []
  // `push` returns the new length, which is at least 1 here, so the name is noted and `agrees` is
  // the result.
  const guard = (name: string, agrees: boolean) => () => asked.push(name) > 0 && agrees
  window.registerSwitchGuard(guard('draft', false))
  window.registerSwitchGuard(guard('never', true))
  // Registered last, to show that the kind of guard decides the order and not the time of
  // registering.
  window.registerLeaveGuard(guard('files', true))
  const prepare = vi.fn()

  expect(await window.navigate('/plans', {}, prepare)).toBe(false)
  expect(asked).toEqual(['files', 'draft'])
  expect(window.path()).toBe('/home')
  expect(window.failures).toEqual([])
  expect(prepare).not.toHaveBeenCalled()
})

test('of two navigations behind one question only the newer happens', async () => {
  const window = aWindow()
  const { guard, asked, answer } = aQuestion()
  window.registerLeaveGuard(guard)
  const first = window.navigate('/plans')
  await asked
  const second = window.navigate('/library')
  // This answers only the first request, which has been overtaken and returns false. The second
  // then asks the guard again, hence two calls.
  answer.resolve(true)

  expect(await Promise.all([first, second])).toEqual([false, true])
  expect(guard).toHaveBeenCalledTimes(2)
  // One entry back from /library is /home, so /plans never entered the history.
  await window.navigate(-1)
  expect(window.path()).toBe('/home')
})

test('skips a guard that was removed before its turn', async () => {
  const window = aWindow()
  window.registerSwitchGuard(() => {
    // This runs only at the request below, by when `remove` has been assigned.
    remove()
    return true
  })
  const remove = window.registerSwitchGuard(() => false)
  expect(await window.requestLeave()).toBe(true)
})

test.each([
  ['is reported once', false, ['切换尚未完成，请确认内容已保存后重试。']],
  ['is not reported once the user has asked for something else', true, []],
])('a guard that throws %s', async (_case, superseded, failures) => {
  const window = aWindow()
  const { guard, asked, answer } = aQuestion()
  window.registerSwitchGuard(guard)
  const moved = window.navigate('/plans')
  await asked
  // Asking to leave takes a newer ticket, which silences the first request's failure. Otherwise
  // `later` is just false, so `superseded` is also its expected value.
  const later = superseded && window.requestLeave()
  answer.reject(new Error('disk full'))

  expect(await Promise.all([moved, later])).toEqual([false, superseded])
  expect(window.path()).toBe('/home')
  expect(window.failures).toEqual(failures)
})

test.each([
  [1, '/plans'],
  [2, '/home'],
])('a switch asked under revision 1 and answered under revision %i ends at %s', async (revision, path) => {
  const window = aWindow()
  const { guard, asked, answer } = aQuestion()
  window.registerLeaveGuard(guard)
  // The first revision given counts as a change and cancels what waits, so it is set before the
  // navigation starts.
  window.resetNavigationGuard(1)
  const moved = window.navigate('/plans')
  await asked
  window.resetNavigationGuard(revision)
  answer.resolve(true)
  await moved
  expect(window.path()).toBe(path)
})

test('a new account does not wait for the question that the old one left open', async () => {
  const window = aWindow()
  const { guard, asked } = aQuestion()
  window.registerLeaveGuard(guard)
  // Its question is never answered, so awaiting this promise would hang the test.
  void window.navigate('/plans')
  await asked
  // The reset brings a fresh queue. In the old one, the next navigation would stay behind the open
  // question.
  window.resetNavigationGuard(2)
  expect(await window.navigate('/library')).toBe(true)
})

test('the counter tells of a refused wish to leave, and of a move that passed no guard', async () => {
  const window = aWindow()
  window.registerLeaveGuard(() => false)
  await window.requestLeave()
  const afterWish = window.readNavigationCounter()
  // Calling the router directly passes no guard, but its subscription still advances the counter.
  window.router.navigate('/login', { replace: true })
  expect(afterWish).toBeGreaterThan(0)
  expect(window.readNavigationCounter()).toBeGreaterThan(afterWish)
})

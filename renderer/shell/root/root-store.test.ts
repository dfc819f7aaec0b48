/*
 * Runs the real root store, navigation and request handling against a fake desktop, and checks
 * what they do when answers come late, out of order or not at all. Most tests hold or replace an
 * answer, push an event, let the promises settle and then look at the store's state or the
 * location. The clock is fake, so time moves only when a test advances it.
 */
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { DesktopNotice } from '../../../common/account/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { initialNoticeState } from '../../../common/updates/index.ts'
import { raiseWindowEvent } from '../../base/index.ts'
import { createNavigation } from '../../base/navigation/navigation.ts'
import { aSnapshot, StandingDesktop, signedIn, signedOut } from '../desktop.fixture.ts'
import { followNavigationRequests } from './navigation-requests.ts'
import { RootStore } from './root-store.ts'

/**
 * Advancing by 0 ms lets pending promises run on while the clock stays where it is, which keeps
 * time stamps predictable.
 */
const settle = () => vi.advanceTimersByTimeAsync(0)
const stored = new Map<string, string>()

beforeEach(() => {
  // The same 5000 is expected below as `desktopTaskStatus` and `desktopNonce`.
  vi.useFakeTimers({ now: 5000 })
  stored.clear()
  // A bare `EventTarget` is enough here, since the tests need the window just for its events.
  vi.stubGlobal('window', new EventTarget())
  // Bound, because `Map.prototype.set` fails without its map. It takes key and value in the order
  // of `setItem`.
  vi.stubGlobal('sessionStorage', { setItem: stored.set.bind(stored) })
})
afterEach(() => void vi.useRealTimers())

/**
 * Returns once the first reads have had their chance to settle. A test that must hold one of those
 * reads passes in a fake that it has prepared beforehand. Both subscriptions end with the test, so
 * no store listens on into the next one.
 */
async function aRoot(fake = new StandingDesktop()) {
  const navigation = createNavigation('/home')
  const root = new RootStore(fake.desktop, navigation)
  onTestFinished(root.start())
  onTestFinished(followNavigationRequests(fake.desktop, navigation, () => root.revision))
  await settle()
  return { fake, root, navigation, location: () => navigation.router.state.location }
}

describe('the snapshot', () => {
  test('that was read before a sign-out and arrives after it brings nobody back', async () => {
    const { fake, root } = await aRoot()
    const reads = fake.hold('vrd:snapshot')
    raiseWindowEvent('online')
    raiseWindowEvent('vrd:account-changed')
    // The later read is answered first. When the older answer arrives, it still says signed in and
    // must not win.
    reads[1]?.resolve(aSnapshot({ account: signedOut() }))
    reads[0]?.resolve(aSnapshot({ account: signedIn() }))
    await settle()
    expect(root.state.snapshot?.account).toEqual(signedOut())
  })

  test('is kept when a read fails', async () => {
    const { fake, root } = await aRoot()
    // The push asks for another read, which fails, and the account read at the start has to
    // remain.
    fake.disconnect('vrd:snapshot').push('vrd:account-restored')
    await settle()
    expect(root.state.snapshot?.account).toEqual(signedIn())
  })

  test('takes the notices that were read for its account, and not those of the one before', async () => {
    const fake = new StandingDesktop()
    // Held before the store starts, so that `reads[0]` is the refresh for the first account and
    // `reads[1]` the one after the change to revision 2.
    const reads = fake.hold('vrd:notice-refresh')
    const { root } = await aRoot(fake)
    fake.changeAccount(signedIn(2))
    await settle()
    reads[1]?.resolve({ ...initialNoticeState, message: 'for the second' })
    reads[0]?.resolve({ ...initialNoticeState, message: 'for the first' })
    await settle()
    expect(root.state.snapshot?.notices.message).toBe('for the second')
  })

  test('follows the preparation of the local data, and is read again at its end', async () => {
    const { fake, root } = await aRoot()
    fake.push('vrd:local-storage-progress', { phase: 'restoring', completed: 1, total: 4 })
    // Checked without settling: the progress is in the state as soon as the push returns.
    expect(root.state.snapshot).toMatchObject({ localStoragePreparing: true, localStorageProgress: { completed: 1 } })
    // Changed before the `ready` push, so revision 7 can reach the store only by a new read.
    fake.snapshot = aSnapshot({ account: signedIn(7) })
    fake.push('vrd:local-storage-progress', { phase: 'ready', completed: 4, total: 4 })
    await settle()
    expect(root.state.snapshot).toMatchObject({ localStoragePreparing: false, account: { revision: 7 } })
  })

  test('of a new account calls off the switch that the old one asked for', async () => {
    const { fake, navigation } = await aRoot()
    // This guard takes a second and then agrees, `true` being the value that the timer resolves
    // with. The `false` at the end therefore comes from the change of account and not from a
    // refusal.
    navigation.registerLeaveGuard(() => new Promise(resolve => setTimeout(resolve, 1000, true)))
    const moved = navigation.navigate('/plans')
    await settle()
    fake.changeAccount(signedIn(2))
    await vi.runAllTimersAsync()
    expect(await moved).toBe(false)
  })
})

describe('a desktop action', () => {
  // A `DesktopError` shows its own message, or a general text if that is empty. Another error's
  // message isn't shown: `no bridge` gives way to a fixed text.
  test.each([
    [new DesktopError('BUSY', '正在恢复登录。'), '正在恢复登录。'],
    [new DesktopError('BUSY', ''), '操作未完成'],
    [new Error('no bridge'), '桌面服务未响应，请重试。'],
  ])('that ends in %s shows "%s" until the path changes', async (failure, alert) => {
    const { fake, root, navigation } = await aRoot()
    fake.answer('vrd:recover-account', () => Promise.reject(failure))
    await root.runDesktopAction(() => fake.desktop.recoverAccount('retry'))
    // Going to the path that is already shown doesn't count as a change, so the alert stays until
    // the move to `/plans`.
    await navigation.navigate('/home')
    expect(root.state).toMatchObject({ alert, busy: false })
    await navigation.navigate('/plans')
    expect(root.state.alert).toBe('')
  })

  test('is not sent while a page refuses to be left', async () => {
    const { fake, root, navigation } = await aRoot()
    navigation.registerLeaveGuard(() => false)
    await root.runDesktopAction(fake.desktop.logout)
    expect(fake.asked('vrd:logout')).toEqual([])
    // A refusal is the user's own decision and not a failure, so it raises no alert either.
    expect(root.state.alert).toBe('')
  })

  test('that fails after a change of account tells the new account nothing', async () => {
    const { fake, root } = await aRoot()
    const calls = fake.hold('vrd:access-feature')
    const action = root.runDesktopAction(() => fake.desktop.accessFeature('library'))
    await settle()
    // Establishes that the action is under way before the account changes. Otherwise the idle
    // state at the end would prove nothing.
    expect(root.state.busy).toBe(true)
    fake.changeAccount(signedIn(2))
    await settle()
    calls[0]?.reject(new DesktopError('SESSION_CHANGED', '账户已变更。'))
    await action
    expect(root.state).toMatchObject({ alert: '', busy: false })
  })
})

// Each row gives the account that the fresh read will find, the path taken meanwhile, and the path
// on which the user must end.
test.each([
  ['still signed out', signedOut(), '/home', '/login'],
  ['signed in by now', signedIn(3), '/home', '/home'],
  ['without account services', { ...signedOut(), localOnly: true as const }, '/home', '/home'],
  ['gone on to recover the password', signedOut(), '/reset-password', '/reset-password'],
])('the move to the sign-in asks again first: %s', async (_case, account, pathMeanwhile, path) => {
  const { fake, root, navigation, location } = await aRoot(new StandingDesktop({ account: signedOut() }))
  // Replaced after the start: the store still believes in the signed-out account, and the move
  // learns of this one when it asks again.
  fake.snapshot = aSnapshot({ account })
  const move = root.moveToSignIn()
  // Happens while the move is waiting for its read. `/reset-password` is open to anyone, so the
  // move has to leave the user there.
  navigation.router.navigate(pathMeanwhile)
  await move
  expect(location().pathname).toBe(path)
})

// `reads[0]` belongs to the move and `reads[1]` to the `online` event that came after it. The
// first answer is out of date when it arrives, so the move can't rely on it and goes by the
// second.
test('the move to the sign-in waits for a read that has overtaken its own', async () => {
  const { fake, root, location } = await aRoot()
  const reads = fake.hold('vrd:snapshot')
  const move = root.moveToSignIn()
  raiseWindowEvent('online')
  reads[0]?.resolve(aSnapshot({ account: signedOut() }))
  await settle()
  reads[1]?.resolve(aSnapshot({ account: signedOut() }))
  await move
  expect(location().pathname).toBe('/login')
})

describe('a request to show something', () => {
  // The revision says whose notice it is. The store starts with revision 1, so 1 is accepted and 9
  // is foreign.
  const notice = (revision: number): DesktopNotice => ({
    revision,
    conversation: { kind: 'group', id: 'group_1' },
    messageId: 'message_1',
    title: '群聊有新消息',
  })

  // A row holds the name, the request, the location expected once the guards agree, and what must
  // then be in the session storage, which is nothing unless given.
  test.each<[string, (fake: StandingDesktop) => void, object, object?]>([
    [
      'settings',
      fake => fake.push('vrd:desktop-navigate', 'settings'),
      { pathname: '/settings/configuration', state: undefined },
    ],
    [
      'tasks',
      fake => fake.push('vrd:desktop-navigate', 'tasks'),
      { pathname: '/workspace', state: { desktopTaskStatus: 5000 } },
    ],
    [
      'a conversation',
      fake => fake.push('vrd:desktop-conversation', notice(1)),
      { pathname: '/collaboration', state: { desktopConversation: notice(1), desktopNonce: 5000 } },
    ],
    ['another account’s conversation', fake => fake.push('vrd:desktop-conversation', notice(9)), { pathname: '/home' }],
    [
      'a browser task',
      fake => fake.push('vrd:browser-open-task', 'task-1', 'chat'),
      { pathname: '/workspace' },
      { 'vrd-browser-open-task': 'task-1', 'vrd-browser-open-target': 'chat' },
    ],
    [
      'a plan',
      () => raiseWindowEvent('vrd:add-to-plan', { association: { id: 1 } }),
      { pathname: '/plans' },
      { 'vrd-plan-pending-association': '{"id":1}' },
    ],
  ])('passes the guards: %s', async (_case, ask, expected, handedOver = {}) => {
    // Each request is made twice, first while a guard refuses and then without it.
    const { fake, navigation, location } = await aRoot()
    const stopRefusing = navigation.registerLeaveGuard(() => false)
    ask(fake)
    await settle()
    expect(location().pathname).toBe('/home')
    // A refused request may not leave a task or a plan in the storage, where the next visit to the
    // page would pick it up.
    expect(stored.size).toBe(0)

    stopRefusing()
    ask(fake)
    await settle()
    // The foreign conversation is the exception: it expects `/home` here too, as it is dropped
    // even when no guard objects.
    expect(location()).toMatchObject(expected)
    expect(Object.fromEntries(stored)).toEqual(handedOver)
  })
})

test('the window stays open when a draft can’t be saved, and says why', async () => {
  const { fake, root, navigation } = await aRoot()
  // A guard that rejects counts as a refusal, and unlike a plain `false` it also raises an alert.
  navigation.registerSwitchGuard(() => Promise.reject(new Error('disk full')))
  fake.desktop.onCloseRequested(navigation.requestLeave)
  fake.push('vrd:confirm-close', 4)
  await settle()
  // The answer carries the 4 of the request, and `false` keeps the window open.
  expect(fake.sent('vrd:close-response')).toEqual([[4, false]])
  expect(root.state.alert).toBe('切换尚未完成，请确认内容已保存后重试。')
})

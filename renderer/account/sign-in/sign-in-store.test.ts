/*
 * Drives a real SignInStore against a fake desktop and an in-memory router, without rendering
 * anything. The aCard helper starts a store, lets its first reads settle and fills in a valid
 * form; a test then spoils, holds or replaces one answer and looks at the state, the route, the
 * calls sent and the window events. Held answers let a test choose the order in which replies
 * arrive. The last table covers safeReturnPath by itself.
 */
import { describe, expect, onTestFinished, test } from 'vitest'
import type { SettledAccountState } from '../../../common/account/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { MemoryRouter, type RouteState } from '../../base/navigation/memory-router.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { StandingDesktop, signedIn, signedOut } from '../../shell/desktop.fixture.ts'
import { safeReturnPath } from './safe-return-path.ts'
import type { SignInFields } from './sign-in-rules.ts'
import { SignInStore } from './sign-in-store.ts'

const versions = { user_service: '2', privacy: '3' }
/**
 * Valid for a sign-in and for a code request, so a test needs to name just the fields it spoils.
 */
const filledIn: SignInFields = {
  phone: '13800000001',
  password: 'a-password',
  code: '123456',
  invitation: '',
  consent: true,
}
/**
 * Signed out, yet with the password accepted. It lacks connectionRetryable, so a restored account
 * doesn't finish it by itself.
 */
const halfFinished: SettledAccountState = { ...signedOut(), pendingAuthentication: true, message: '资料未读到。' }
const registration = '/login?mode=register'

/**
 * The returned close is also run when the test ends; a test calls it earlier to play a user who
 * leaves the card.
 */
async function aCard(path = '/login', state?: RouteState) {
  const fake = new StandingDesktop({ account: signedOut() })
    .answer('vrd:registration-agreements', () => versions)
    .answer('vrd:registration-code', () => ({ message: '已发送', cooldown: 60 }))
    .answer('vrd:login', () => signedIn(3))
    .answer('vrd:register', () => signedIn(3))
  const page = aPageOn(fake)
  const router = new MemoryRouter('/home')
  router.navigate(path, { state })
  const store = new SignInStore(fake.desktop, router)
  const close = store.start()
  onTestFinished(close)
  // The form is filled in after the start has settled, because loading the agreements withdraws
  // consent and registering needs their versions.
  await pass()
  store.edit(filledIn)
  // A wording holds either a key or a text, so its first value is whichever one is there; without
  // a status this is undefined.
  const said = () => Object.values(store.state.status?.wording ?? {})[0]
  return { ...page, fake, router, store, close, said, place: () => router.state.location.pathname }
}

// Rows that spoil two fields fix the order of the checks. For example, an empty code with the
// password 'short' reports fillRegister, since missing fields are looked for before the password
// rule.
test.each<[string, Partial<SignInFields>, string]>([
  ['/login', { consent: false, phone: '' }, 'errors.agreeRequired'],
  ['/login', { password: '' }, 'errors.fillLogin'],
  [registration, { consent: false, phone: '' }, 'errors.agreeRequired'],
  [registration, { code: '', password: 'short' }, 'errors.fillRegister'],
  [registration, { password: 'has a blank', phone: '1' }, 'errors.passwordRule'],
  [registration, { phone: '12800000001' }, 'errors.phoneFormat'],
  [registration, { invitation: 'ABCD-EFGH-JKLM-NPQR-STUV-WXYZ' }, '你填写的是奖励活动码格式'],
  [registration, { invitation: 'ABCDEFG0' }, 'referralCodeError'],
])('at %s, %j sends nothing and says %s', async (path, fields, message) => {
  const { fake, store, said } = await aCard(path)
  store.edit(fields)
  await store.submit()
  expect(said()).toContain(message)
  // Both channels are checked, so a form sent by the wrong mode would fail here too.
  expect([...fake.asked('vrd:login'), ...fake.asked('vrd:register')]).toEqual([])
})

describe('signing in', () => {
  test('is sent once, tells the other views and goes where the user was heading', async () => {
    const { fake, store, place, raised } = await aCard('/login', { returnTo: '/settings/account' })
    // The first call sets busy before it awaits anything, so the second one finds it set and
    // returns.
    await Promise.all([store.submit(), store.submit()])
    expect(fake.asked('vrd:login')).toEqual([{ phone: filledIn.phone, password: filledIn.password }])
    expect(place()).toBe('/settings/account')
    expect(store.state.password).toBe('')
    expect(raised('vrd:account-changed').length).toBe(1)
  })

  test('remembers the number and never the password, until the box is off at a sign-in', async () => {
    const { fake, router, store, storage } = await aCard()
    await store.submit()
    // What is stored is the flag '1' and the number; the password is nowhere among the values.
    expect([...storage.values()].sort()).toEqual(['1', filledIn.phone])

    // This store is never started: the constructor alone reads the remembered number.
    const next = new SignInStore(fake.desktop, router)
    expect(next.state).toMatchObject({ phone: filledIn.phone, remember: true })
    // Switching off keeps the typed '139', and switching on again brings back the stored
    // 13800000001. Nothing is written to storage until the submit, which leaves the flag '0' and
    // drops the number.
    next.edit({ ...filledIn, phone: '139' })
    next.setRemember(false)
    next.setRemember(true)
    expect(next.state.phone).toBe(filledIn.phone)
    next.setRemember(false)
    await next.submit()
    expect(new SignInStore(fake.desktop, router).state).toMatchObject({ phone: '', remember: false })
    expect([...storage.values()]).toEqual(['0'])
  })

  test('that is refused keeps the fields, and the code that the update panel looks for', async () => {
    const { fake, store, place, storage } = await aCard()
    fake.refuse('vrd:login', 'UPDATE_REQUIRED', '请先更新。')
    await store.submit()
    const status = { kind: 'error', code: 'UPDATE_REQUIRED', wording: { text: '请先更新。' } }
    // The account is not pending after this refusal, so the password stays for another try and the
    // status keeps its code. Storage is empty because the phone choice is written after an
    // accepted sign-in.
    expect(store.state).toMatchObject({ ...filledIn, busy: false, status })
    expect(place()).toBe('/login')
    expect(storage.size).toBe(0)
  })

  test('that is answered after the card has gone leaves the user where they went', async () => {
    const { fake, router, store, close, place } = await aCard()
    // Holding the answer leaves the sign-in in flight while the user moves to another page and the
    // card closes.
    const held = fake.hold('vrd:login')
    const submitted = store.submit()
    router.navigate('/updates')
    close()
    held[0]?.resolve(signedIn())
    await submitted
    expect(place()).toBe('/updates')
  })
})

describe('a half-finished sign-in', () => {
  async function aPendingCard(account = halfFinished) {
    const card = await aCard()
    // The snapshot changes before the call fails, so the read that follows a failed sign-in finds
    // the pending account.
    card.fake.answer('vrd:login', () => {
      card.fake.snapshot.account = account
      throw new DesktopError('NETWORK_TIMEOUT', '超时。')
    })
    await card.store.submit()
    return card
  }

  test('forgets the password and is finished without it', async () => {
    const { fake, store, said, place } = await aPendingCard()
    expect(store.state.pending).toBe(true)
    expect(store.state.password).toBe('')
    expect(said()).toBe('资料未读到。')
    fake.answer('vrd:recover-account', () => signedIn())
    // With pending set, submit asks for a recovery instead of a sign-in, which is why vrd:login
    // still counts one call below. No returnTo was given, so the way leads to /home.
    await store.submit()
    expect(place()).toBe('/home')
    expect(said()).toBeUndefined()
    expect(fake.asked('vrd:login').length).toBe(1)
  })

  test('can be given up while a retry runs, whose answer then counts for nothing', async () => {
    const { fake, store, place } = await aPendingCard()
    const held = fake.hold('vrd:recover-account')
    // The first retry sets busy, the second is turned away by it, and the pause goes through
    // regardless.
    const calls = (['retry', 'retry', 'pause'] as const).map(action => store.recoverPendingSignIn(action))
    expect(fake.asked('vrd:recover-account')).toEqual(['retry', 'pause'])
    // The pause is answered first. The signed-in answer to the older retry comes afterwards and
    // must not take the user into the application.
    held[1]?.resolve(signedOut())
    held[0]?.resolve(signedIn())
    await Promise.all(calls)
    expect(store.state).toMatchObject({ pending: false, busy: false, status: undefined })
    expect(place()).toBe('/login')
  })

  // The two accounts differ in connectionRetryable alone, and that flag decides whether the store
  // acts on a restored account.
  test.each([
    [{ ...halfFinished, connectionRetryable: true as const }, '/home'],
    [halfFinished, '/login'],
  ])('is finished by a restored account only after a lost connection', async (account, expected) => {
    const { fake, place } = await aPendingCard(account)
    fake.changeAccount(signedIn())
    await pass()
    expect(place()).toBe(expected)
  })
})

describe('registering', () => {
  test('sends what was agreed to, and enters the application only after the choice of a picture', async () => {
    const { fake, store, place, raised, storage } = await aCard(registration)
    // The code is typed with blanks and in lower case, and is sent trimmed and in capitals.
    store.edit({ invitation: ' abcd2345 ' })
    await store.submit()
    expect(fake.asked('vrd:register')).toMatchObject([{ referral_code: 'ABCD2345', agreement_versions: versions }])
    expect(store.state).toMatchObject({ password: '', code: '', avatarChoice: { revision: 3 } })
    expect(place()).toBe('/login')
    // The event waits for leaveAvatarChoice; raised here, it would announce the account before the
    // picture is chosen.
    expect(raised('vrd:account-changed')).toEqual([])
    expect(storage.size).toBe(0)
    store.leaveAvatarChoice()
    expect(place()).toBe('/home')
    expect(raised('vrd:account-changed').length).toBe(1)
  })

  test('asks for one code a minute', async () => {
    const { fake, store } = await aCard(registration)
    // The second call is stopped by sendingCode, the later one at 59 seconds by the countdown,
    // which then stands at 1. One more second brings it to 0 and a new code may be sent.
    await Promise.all([store.sendRegistrationCode(), store.sendRegistrationCode()])
    await pass(59_000)
    await store.sendRegistrationCode()
    expect(store.state.secondsLeft).toBe(1)
    expect(fake.asked('vrd:registration-code').length).toBe(1)
    await pass(1000)
    await store.sendRegistrationCode()
    expect(store.state.secondsLeft).toBe(60)
    expect(fake.asked('vrd:registration-code').length).toBe(2)
  })

  test('waits for the documents, of which only the newest load counts, and asks for consent again', async () => {
    const { fake, store, said } = await aCard(registration)
    const held = fake.hold('vrd:registration-agreements')
    const loads = [store.loadAgreements(), store.loadAgreements()]
    expect(store.state.consent).toBe(false)
    // The newer load fails first and the older one succeeds afterwards. If the older answer
    // counted, versions would be set and the error would be gone.
    held[1]?.reject(new Error('The call did not arrive'))
    await pass()
    held[0]?.resolve(versions)
    await Promise.all(loads)
    expect(store.state).toMatchObject({ versions: undefined, agreementsError: '注册协议暂不可用，请重试。' })
    // Consent was withdrawn by the reload. It is given again so that submit gets past that check
    // and stops at the missing versions.
    store.edit({ consent: true })
    await store.submit()
    expect(said()).toBe('请等待协议加载完成，或重试加载协议。')
  })

  test('begins with an empty form for each test run', async () => {
    const { router, store } = await aCard(registration)
    await store.sendRegistrationCode()
    await store.submit()
    // The code sent and the account registered before leave a countdown and an avatar choice, so
    // the new run has something to clear.
    router.navigate(registration, { state: { qaRunId: 'second' } })
    expect(store.state).toMatchObject({ phone: '', consent: false, secondsLeft: 0, avatarChoice: undefined })
  })
})

// A known start is not enough: '/libraryx' fails because the name must end there, and '//library'
// because a browser would read it as another host. A value that is no string also leads to /home.
test.each([
  ['/library/a?b=1#c', '/library/a?b=1#c'],
  ['/settings', '/settings'],
  ['/workspace?x', '/workspace?x'],
  ['/libraryx', '/home'],
  ['//library', '/home'],
  ['/library/\\evil', '/home'],
  ['/library/\n', '/home'],
  ['https://example.org/home', '/home'],
  [7, '/home'],
])('a wish to return to %j leads to %s', (wish, path) => {
  expect(safeReturnPath(wish)).toBe(path)
})

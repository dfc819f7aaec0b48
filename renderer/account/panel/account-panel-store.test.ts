/*
 * Tests the account panel's store against a fake desktop and a real query cache, along with the
 * panel's labels. Each test builds a fresh panel, changes what the fake answers and then looks at
 * the state, the cached profile and the requests sent. Much of it concerns timing: slow reads,
 * late answers, the notice and the code cooldown.
 */
import { QueryClient } from '@tanstack/react-query'
import { expect, onTestFinished, test } from 'vitest'
import { ownAvatarKey, userProfileKey } from '../../base/index.ts'
import { aPageOn, aReply, pass } from '../../base/page.fixture.ts'
import { StandingDesktop, signedIn } from '../../shell/desktop.fixture.ts'
import { maskPhone, versionLabel } from './account-labels.ts'
import { AccountPanelStore } from './account-panel-store.ts'

const phone = '13800000001'

function aPanel() {
  const fake = new StandingDesktop()
  const page = aPageOn(fake)
  const queries = new QueryClient()
  // A whole profile is cached beforehand, so the tests can see that a change keeps the phone and
  // other fields.
  queries.setQueryData(userProfileKey, { nickname: '旧名', phone, avatar_id: 'lab-v1-01' })
  const store = new AccountPanelStore(1, queries)
  const close = store.start()
  onTestFinished(close)
  const sent = () => fake.asked('vrd:business-request')
  return { ...page, fake, queries, store, close, sent, profile: () => queries.getQueryData(userProfileKey) }
}

// Twenty of these emoji are 40 UTF-16 units but 20 code points, so they pass; 21 characters and
// blanks alone do not.
test.each([
  ['🧬'.repeat(20), 1],
  ['名'.repeat(21), 0],
  ['   ', 0],
])('the nickname %j is sent %i times', async (nickname, times) => {
  const { store, sent } = aPanel()
  store.openDialog('name', nickname)
  // Two saves start together, and the second returns because the first is already running. That is
  // why the valid name is sent once.
  await Promise.all([store.saveNickname(), store.saveNickname()])
  expect(sent()).toHaveLength(times)
})

test('a new nickname is not undone by a read that began before it, and its notice goes by itself', async () => {
  const { fake, queries, store, profile, raised } = aPanel()
  fake.service['/update-profile'] = { nickname: '新名' }
  // The third argument of setTimeout is handed to resolve, so this read yields the old name after
  // 100 ms.
  const slowRead = () => new Promise(resolve => setTimeout(resolve, 100, { nickname: '旧名' }))
  void queries.prefetchQuery({ queryKey: userProfileKey, queryFn: slowRead })
  store.openDialog('name', ' 新名 ')
  await store.saveNickname()
  // One millisecond short of the notice's 4500, and long past the slow read, which would have
  // restored the old name by now.
  await pass(4499)

  expect(profile()).toEqual({ nickname: '新名', phone, avatar_id: 'lab-v1-01' })
  expect(store.state).toMatchObject({ dialog: undefined, notice: '昵称已更新' })
  expect(raised('vrd:account-changed')).toHaveLength(1)
  await pass(1)
  expect(store.state.notice).toBeUndefined()
})

test('a late answer closes no other dialog, and after the panel has gone it says nothing', async () => {
  const { fake, store, close } = aPanel()
  const held = fake.hold('vrd:business-request')
  const saveSlowly = async (meanwhile: () => void) => {
    store.openDialog('name', '新名')
    const saved = store.saveNickname()
    // Lets the request go out, so that there is a held one to answer after the interruption.
    await pass()
    meanwhile()
    held.at(-1)?.resolve(aReply({ nickname: '新名' }))
    await saved
  }
  await saveSlowly(() => store.openDialog('password'))
  expect(store.state).toMatchObject({ dialog: 'password', notice: '昵称已更新' })
  // Opening the dialog cleared the first notice, so one found afterwards could only come from this
  // late answer.
  await saveSlowly(close)
  expect(store.state.notice).toBeUndefined()
})

test('nothing is sent in the name of another account', async () => {
  const { fake, store, sent } = aPanel()
  // The store was made for revision 1, so its requests no longer match the account.
  fake.changeAccount(signedIn(2))
  store.openDialog('name', '新名')
  await store.saveNickname()
  // The avatar change rejects to its caller, whereas the nickname's failure ends up in the state.
  await expect(store.applyAvatarChoice({ kind: 'builtin', id: 'lab-v1-02' })).rejects.toThrow('账户已变更')
  expect(store.state.error).toBe('账户已变更，请重新操作。')
  expect(sent()).toEqual([])
})

test('only a confirmed code starts the cooldown, which outlasts the dialog as its secrets do not', async () => {
  const { fake, store, sent } = aPanel()
  store.openDialog('password')
  fake.service['/send-reset-sms'] = { status: 'queued' }
  await store.sendResetCode(phone)
  expect(store.state).toMatchObject({ secondsLeft: 0, error: '验证码请求尚未确认，请稍后重试。' })

  fake.service['/send-reset-sms'] = { status: 'submitted' }
  await store.sendResetCode(phone)
  store.edit({ code: '1a 2', password: 'secret' })
  expect(store.state.code).toBe('12')
  store.closeDialog()
  // Ten seconds later 50 are left, so the cooldown is 60 and went on while the dialog was closed.
  // The third request below falls within it and isn't sent.
  await pass(10_000)
  store.openDialog('password')
  await store.sendResetCode(phone)
  expect(store.state).toMatchObject({ secondsLeft: 50, code: '', password: '', codeHint: undefined })
  expect(sent()).toHaveLength(2)
})

test('an uploaded picture shows at once, a built-in one is read again', async () => {
  const { fake, queries, store, profile, sent } = aPanel()
  fake.service['/upload-avatar'] = { avatar_id: null }
  fake.service['/avatar-selection'] = { avatar_id: 'lab-v1-02' }
  const blob = new Blob(['jpeg'])
  await store.applyAvatarChoice({ kind: 'upload', blob })
  expect(sent()[0]?.form).toMatchObject([{ name: 'file', filename: 'avatar.jpg', type: 'image/jpeg' }])
  // The very blob that was uploaded is in the cache, without a download.
  expect(queries.getQueryData(ownAvatarKey)).toBe(blob)
  expect(profile()).toEqual({ nickname: '旧名', phone, avatar_id: null })

  await store.applyAvatarChoice({ kind: 'builtin', id: 'lab-v1-02' })
  expect(queries.getQueryState(ownAvatarKey)?.isInvalidated).toBe(true)

  // With no profile cached, the answer must not be stored as one, since it lacks the other fields.
  queries.removeQueries({ queryKey: userProfileKey })
  await store.applyAvatarChoice({ kind: 'builtin', id: 'lab-v1-02' })
  expect(profile()).toBeUndefined()
})

test('phone and version are worded for the panel', () => {
  // The seven-character number is the longest that is left unmasked.
  expect([phone, '1234567', null].map(maskPhone)).toEqual(['138****0001', '1234567', '未绑定'])
  expect(versionLabel('2.4.0', 'qa')).toBe('v2.4.0 · QA')
  expect(versionLabel('', 'nightly')).toBe('— · 稳定版')
})

/*
 * Runs a started desktop against simulated services and checks what the account may show, send and
 * cancel. Requests go in through `ask`, as from the window, and results are read from the answers,
 * the pushed messages, the shown notifications and the requests that the services recorded. Faults
 * and holds have to be set before the request that they are meant for, since they act on a request
 * as it arrives.
 */
import { inspect } from 'node:util'
import { expect, onTestFinished, test, vi } from 'vitest'
import { encodeValue } from '../../../lib/pure/wire/value-codec.ts'
import { folderContents } from '../../../tests/support/folder-contents.ts'
import { TestMessenger } from '../../../tests/support/services/messenger.ts'
import { faults, startServices } from '../../../tests/support/services.ts'
import { collectObservations } from '../../account/account.fixture.ts'
import { aSignedInDesktop, aStartedDesktop } from './signed-in-desktop.fixture.ts'

const patience = { timeout: 15_000 }

test('neither the token nor a password reaches the window, the log, the diagnostics or a readable file', async () => {
  const services = await startServices()
  const levels = ['log', 'info', 'warn', 'error'] as const
  // The replaced console methods keep output silent and record each call, so the log can be
  // searched afterwards.
  const logs = levels.map(level => vi.spyOn(console, level).mockImplementation(() => {}))
  onTestFinished(() => void vi.restoreAllMocks())
  const { ask, shell, paths } = await aStartedDesktop(services)
  const observations = collectObservations()
  const { phone, password } = services.trial
  const wrongPassword = 'not-the-password'
  // Takes the token out of each authorization header, so "Bearer abc" gives "abc", and skips
  // requests without one. It is a function because it must be read at the end, when all tokens
  // have been sent.
  const sentTokens = () => services.requests().flatMap(({ headers }) => headers.authorization?.split(' ')[1] ?? [])

  const answers: unknown[] = [await ask('vrd:login', { phone, password: wrongPassword })]
  // The service's error text repeats the password on purpose: passing that text on to the window
  // or the log would fail the test.
  services.faults.next('POST /api/auth/login', faults.answerWith(422, { detail: `No good: ${password}` }))
  answers.push(await ask('vrd:login', { phone, password }))
  // Dropping the request that follows the login leaves the sign-in half done, which the snapshot
  // shows as a pending authentication until the connection is recovered.
  services.faults.next('GET /api/auth/me', faults.dropRequest())
  answers.push(await ask('vrd:login', { phone, password }), await ask('vrd:snapshot'))
  answers.push(await ask('vrd:recover-connection'), await ask('vrd:snapshot'), await ask('vrd:model-catalog'))
  const reset = { phone, code: '000000', new_password: wrongPassword }
  answers.push(
    await ask('vrd:business-request', { method: 'POST', path: '/auth/reset-password', body: reset }),
    await ask('vrd:business-request', { method: 'GET', path: `/v1/literature?secret=${password}` }),
    await ask('vrd:business-diagnostics'),
    await ask('vrd:auth-diagnostics'),
  )
  // Read before the sign-out, while the stored account file is still expected in the folder.
  const files = await folderContents(paths.userData)
  answers.push(await ask('vrd:logout'))

  // The encoding separates text from binary parts. Both are joined below, so a secret inside bytes
  // would be found as well.
  const { text, parts } = encodeValue([answers, shell.messages.pushes])
  const places = {
    window: text + Buffer.concat(parts),
    log: inspect(
      logs.map(log => log.mock.calls),
      { depth: null },
    ),
    observations: JSON.stringify(observations),
    files: JSON.stringify(files),
  }
  // The filter keeps the places that contain a secret, so a failure shows which place it was. The
  // tokens are collected only now, after the last request.
  const secrets = [password, wrongPassword, ...sentTokens()]
  expect(Object.entries(places).filter(([, content]) => secrets.some(secret => content.includes(secret)))).toEqual([])
  // Each place was really in use.
  expect(places).toEqual({
    window: expect.stringMatching(/pendingAuthentication.*signed-in.*credential_store/s),
    log: expect.stringContaining('PASSWORD_INCORRECT'),
    observations: expect.stringContaining('network.request.result'),
    files: expect.stringContaining('account.encrypted'),
  })
})

test('a redirect doesn’t lead the window’s request past the allow-list', async () => {
  const services = await startServices()
  const { ask } = await aSignedInDesktop(services)
  // A client that followed this redirect would send a second request, to /api/model/v1/models, and
  // the pattern at the end would find it.
  services.faults.next('GET /api/v1/usage/limits', faults.answerWith(307, {}, { location: '/api/model/v1/models' }))
  const answer = await ask('vrd:business-request', { method: 'GET', path: '/v1/usage/limits' })
  expect(answer).toMatchObject({ code: 'NETWORK_UNAVAILABLE' })
  expect(services.requests(/models/)).toEqual([])
})

test('the window can call off its request, and one whose page is gone is called off for it', async () => {
  const services = await startServices()
  const { ask, revision, mainWindow } = await aSignedInDesktop(services)
  async function aHeldRequest(requestId: string) {
    const held = services.hold('GET /api/v1/usage/limits')
    onTestFinished(held.release)
    const reply = ask('vrd:business-request', { method: 'GET', path: '/v1/usage/limits', requestId })
    // Without this wait the request could be called off before it was ever sent, and the test
    // wouldn't cover one in flight.
    await held.arrived
    // The promise is wrapped in an object because an async function that returns a bare promise
    // waits for it, and this reply can't come while the request is held.
    return { reply }
  }

  const first = await aHeldRequest('request-1')
  // Both requests have the same method and path, so only the request id tells the cancellation
  // which one to end.
  const second = await aHeldRequest('request-2')
  await ask('vrd:cancel-business-request', { requestId: 'request-1', revision })
  expect(await first.reply).toMatchObject({ code: 'CANCELLED' })
  mainWindow.events.emit('page-destroyed', mainWindow.current?.pageId ?? 0)
  expect(await second.reply).toMatchObject({ code: 'NAVIGATION_CANCELLED' })
})

test('a friend’s message becomes a notification and a badge, and a click on it leads to the conversation', async () => {
  const services = await startServices()
  const { shell, presence } = await aSignedInDesktop(services)
  const messenger = new TestMessenger(services)
  const friend = services.addAccount({ nickname: '波里斯' })
  const conversation = messenger.direct(services.trial, friend)
  shell.window.minimize()
  // A second request for changes shows that the desktop keeps asking, so the message below arrives
  // as news during that and not with the first look.
  await vi.waitUntil(() => services.requests(/collaboration\/changes/).length > 1, patience)

  const messageId = messenger.send(conversation, friend, '结果出来了')
  const notification = await vi.waitUntil(() => shell.shownNotifications.at(-1), patience)
  expect(notification.options).toEqual({ title: 'Virelo', body: '收到一条私聊消息', silent: false })
  const unread = `协作 · ${services.office.messenger.readMarks.total(services.trial.id)} 条未读消息`
  await vi.waitFor(() => expect(shell.tray?.items).toContainEqual(expect.objectContaining({ label: unread })), patience)

  notification.events.emit('click')
  // The click first leads to a question about closing, and the conversation is opened only after
  // it has been answered with true.
  const [question] = await vi.waitUntil(() => shell.messages.pushed('vrd:confirm-close').at(-1), patience)
  shell.messages.send('vrd:close-response', [question, true])
  const [opened] = await vi.waitUntil(() => shell.messages.pushed('vrd:desktop-conversation').at(-1), patience)
  expect(opened).toMatchObject({ messageId, friend: { display_name: '波里斯' } })
  expect(presence.presence().minimized).toBe(false)
  expect(services.refusals).toEqual([])
})

test('a billing notice that waits at the service is shown after the sign-in', async () => {
  const services = await startServices()
  // Added before the desktop starts, so the notice has to be fetched after the sign-in.
  services.office.billingNotices.add(services.trial.id, '云端电脑余额不足')
  const { shell } = await aSignedInDesktop(services)
  const notification = await vi.waitUntil(() => shell.shownNotifications.at(-1), patience)
  expect(notification.options).toEqual({ title: 'Virelo · 云端电脑', body: '云端电脑余额不足', silent: false })
})

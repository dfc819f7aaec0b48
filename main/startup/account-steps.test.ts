/*
 * Runs the real start against a test service and checks that requests held open there end with the
 * right code, depending on who gave them up. The helper signs in and hands back the `revision`
 * that a cancellation has to carry.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AnswerOf, AskOf, BridgeResult, GatedChannel } from '../../common/bridge/index.ts'
import { startServices, type TestServices } from '../../tests/support/services.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { anInstalledDesktop } from './start-desktop.fixture.ts'
import { startDesktop } from './start-desktop.ts'

/** The whole main process on the fake shell, signed in to the trial account. */
async function aSignedInDesktop(services: TestServices) {
  // Stubbed before the start, because `chooseNetwork` resolves the service from `process.env`
  // while the start runs.
  vi.stubEnv('VRD_TEST_SERVICE_ORIGIN', services.origin)
  const desktop = await anInstalledDesktop(await temporaryFolder())
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await desktop.shutdown.shutdownServices()
  })
  await startDesktop(desktop)
  // The start doesn't wait for the account to be restored, so the login has to.
  await vi.waitFor(() => expect(desktop.state.restoringAccount).toBe(false), 15_000)

  const ask = <Channel extends GatedChannel>(channel: Channel, payload?: AskOf<Channel>) =>
    desktop.shell.messages.invoke(channel, payload) as Promise<BridgeResult<AnswerOf<Channel>>>
  const { phone, password } = services.trial
  const signedIn = await ask('vrd:login', { phone, password })
  if (!signedIn.ok) throw new Error(signedIn.message)
  return { ...desktop, ask, revision: signedIn.value.revision }
}

test('the window can call off its request, and one whose page is gone is called off for it', async () => {
  const services = await startServices()
  const { ask, revision, mainWindow } = await aSignedInDesktop(services)
  async function aHeldRequest(requestId: string) {
    const held = services.hold('GET /api/v1/usage/limits')
    onTestFinished(held.release)
    const reply = ask('vrd:business-request', { method: 'GET', path: '/v1/usage/limits', requestId })
    // Once the service has the request, the cancellation is sure to meet one that is under way.
    await held.arrived
    // Wrapped in an object, because an async function that returned the bare promise would resolve
    // only with the reply, which is being held back.
    return { reply }
  }

  const [first, second] = [await aHeldRequest('request-1'), await aHeldRequest('request-2')]
  await ask('vrd:cancel-business-request', { requestId: 'request-1', revision })
  expect(await first.reply).toMatchObject({ code: 'CANCELLED' })
  // The page's contents id is what `cancelOwner` goes by, so this ends what that page had asked
  // for.
  mainWindow.events.emit('page-destroyed', mainWindow.current?.contentsId ?? 0)
  expect(await second.reply).toMatchObject({ code: 'NAVIGATION_CANCELLED' })
})

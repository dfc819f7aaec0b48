/*
 * Starts the main process on a fake shell against test services, and optionally signs in. Both
 * functions hand back the desktop with a typed ask for the gated channels; the second adds the
 * revision that later requests must carry.
 */
import { onTestFinished, vi } from 'vitest'
import type { AnswerOf, AskOf, BridgeResult, GatedChannel } from '../../../common/bridge/index.ts'
import type { TestServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { anInstalledDesktop } from '../start-desktop.fixture.ts'
import { startDesktop } from '../start-desktop.ts'

/** The whole main process on the fake shell. A second one in the same folder plays a restart. */
export async function aStartedDesktop(services: TestServices, folder?: string) {
  vi.stubEnv('VRD_TEST_SERVICE_ORIGIN', services.origin)
  const desktop = await anInstalledDesktop(folder ?? (await temporaryFolder()))
  // Registered before the start, so that a desktop that fails halfway is shut down as well.
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await desktop.shutdown.shutdownServices()
  })
  await startDesktop(desktop)
  // Restoring a stored account goes on after the start, so callers get the desktop once that has
  // settled, within 15 seconds.
  await vi.waitUntil(() => !desktop.state.restoringAccount, 15_000)

  const ask = <Channel extends GatedChannel>(channel: Channel, payload?: AskOf<Channel>) =>
    desktop.shell.messages.invoke(channel, payload) as Promise<BridgeResult<AnswerOf<Channel>>>
  return { ...desktop, ask }
}

/** Signed in to the trial account. */
export async function aSignedInDesktop(services: TestServices, folder?: string) {
  const desktop = await aStartedDesktop(services, folder)
  const { phone, password } = services.trial
  const signedIn = await desktop.ask('vrd:login', { phone, password })
  // A failed login stops the test here instead of surfacing later as a puzzling refusal.
  if (!signedIn.ok) throw new Error(signedIn.message)
  return { ...desktop, revision: signedIn.value.revision }
}

/*
 * Sets up a signed-in account client against started test services, for tests of what gets
 * reported. The parts that the client and a diagnostics queue share sit in one object, so queues
 * started from it use the same account, clock, sealer and folder. A test acts through a queue and
 * then reads what the services stored.
 */
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { startServices, type TestAccount } from '../../tests/support/services.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { anAccount } from '../account/account.fixture.ts'
import { base64Sealer } from '../collaboration/sealer.fixture.ts'
import { DiagnosticsQueue } from './diagnostics/diagnostics-queue.ts'
import type { ObservationRecord } from './diagnostics/observation-recorder.ts'

export const hourMs = 60 * 60_000

/** An account client at the real services, signed in, with a folder and a clock that the test can move on. */
export async function aReporter() {
  const services = await startServices()
  const folder = await temporaryFolder()
  const made = anAccount({ service: { environment: 'develop', origin: services.origin }, network: undefined })
  // The offset is read at each call, so setting aheadMs to hourMs makes the running queue see a
  // time one hour later without waiting.
  const clock = { aheadMs: 0, now: () => Date.now() + clock.aheadMs }
  const ground = { ...made, clock, sealer: { ...base64Sealer } }
  const signIn = ({ phone, password }: TestAccount = services.trial) => made.signInDesk.login({ phone, password })
  await signIn()

  /** A second one plays a restart. */
  function startQueue(): DiagnosticsQueue {
    // The root folder is the same for each queue, which lets a later one find what an earlier one
    // left on disk.
    const queue = new DiagnosticsQueue({
      ...ground,
      root: join(folder, 'observability'),
      client: { version: '0.1.0', buildId: 'a-build', platform: 'linux', arch: 'x64', development: false },
      getInstallationId: async () => 'an-installation',
    })
    // Closed even when the test fails, so no queue outlives its test.
    onTestFinished(() => queue.close())
    return queue
  }

  const arrived = () =>
    services
      .effects('observation.stored')
      .map(({ accountId, detail }) => ({ accountId, ...(detail as ObservationRecord) }))

  return { ...ground, ground, services, folder, signIn, startQueue, arrived }
}

/*
 * Checks that disabling takes effect locally without waiting for the service. A scripted service
 * leaves the first registration open, and the test then listens for the state that disable
 * announces.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { DeviceState } from '../../../common/remote/index.ts'
import { systemClock } from '../../../lib/pure/clock.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aSignedInAccount, ownTheClock } from '../../account/account.fixture.ts'
import { silence } from '../../account/scripted-service.fixture.ts'
import { aManager } from '../../sessions/session-manager.fixture.ts'
import { RemoteWorkspace } from '../workspace/remote-workspace.ts'
import { DeviceIdentity } from './device-identity.ts'
import { RemoteHostRegistration } from './host-registration.ts'

/**
 * Stores the text as it is. Decrypting relies on getting a Buffer, which a template turns into its
 * text; a plain Uint8Array would become numbers joined by commas.
 */
const plainSealer = {
  encrypt: async (text: string) => Buffer.from(text),
  decrypt: async (bytes: Uint8Array) => `${bytes}`,
}

test('the phone is shut out at once, also while the service leaves a registration unanswered', async () => {
  ownTheClock()
  const { account, service } = await aSignedInAccount()
  const arrived = new Promise(resolve => {
    service.on('POST /api/mobile-control/v1/hosts/register', request => {
      resolve(request)
      return silence(request)
    })
  })
  const folder = await temporaryFolder()
  const { manager: sessionManager } = await aManager()
  const host = new RemoteHostRegistration({
    account,
    folder,
    sessionManager,
    clock: systemClock,
    sealer: plainSealer,
    deviceIdentity: new DeviceIdentity(join(folder, 'identity.json'), 'lab'),
    remoteWorkspace: new RemoteWorkspace({ sessionManager }),
  })
  onTestFinished(() => host.close())
  void host.refresh()
  // Only now is the refresh holding the queue with its request unanswered, which is the case to
  // test.
  await arrived

  const told = new Promise<DeviceState>(resolve => {
    host.events.on('change', state => state.enabled || resolve(state))
  })
  // Not awaited: after announcing the state, disable registers the change with the same silent
  // service.
  void host.disable()
  expect(await told).toMatchObject({ enabled: false, status: 'disabled' })
})

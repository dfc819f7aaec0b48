/*
 * Sets up what a test needs to drive an `AgentConnection` with the built runtime instead of a
 * scripted one. `aWorkplace()` starts the services, signs in and makes the folders once; its
 * `connect()` can be called repeatedly, and the connections then share the same data folder.
 */
import { mkdir } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { isFinalStatus } from '../../../common/conversation/index.ts'
import { startServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { anAccount } from '../../account/account.fixture.ts'
import { patientRequest } from '../model-proxy/patient-request.ts'
import { RuntimeClient } from '../runtime-client.ts'
import { AgentConnection } from './agent-connection.ts'
import type { AgentConnectionDependencies } from './dependencies.ts'

/** The trial account with a project folder, the built runtime and the local services. */
export async function aWorkplace() {
  const services = await startServices()
  const { signInDesk, modelDirectory } = anAccount({
    service: { environment: 'develop', origin: services.origin },
    network: undefined,
  })
  await signInDesk.login(services.trial)
  const folder = await temporaryFolder()
  const project = join(folder, 'project')
  const userData = join(folder, 'data')
  await Promise.all([mkdir(project), mkdir(userData)])

  async function connect(given: Partial<AgentConnectionDependencies> = {}) {
    // The path of the binary is resolved against the working directory, so tests have to be
    // started where `resources` lies.
    const connection = new AgentConnection({
      binary: resolve('resources/runtime/bin/virelo-runtime'),
      homeRoot: join(userData, 'divur-accounts'),
      userData,
      serviceOrigin: services.origin,
      // Gives the same 64 characters each time, so two answers can't differ. A test that needs
      // another answer passes its own in `given`, which is spread last.
      authorize: async () => 'a'.repeat(64),
      models: { read: (_, selection) => modelDirectory.gatewayModel(selection) },
      createClient: launch => new RuntimeClient(launch, '1.0.0'),
      request: patientRequest,
      ...given,
    })
    // Registered before the workspace is selected, so the connection is closed even if that fails.
    onTestFinished(() => connection.close())
    await connection.selectWorkspace(project)
    return connection
  }

  return { services, project, userData, connect }
}

export async function untilTurnEnds(connection: AgentConnection): Promise<void> {
  // Looks every 10 ms, and fails the test if no final status comes before the poll times out.
  await expect.poll(() => isFinalStatus(connection.state.status), { interval: 10 }).toBe(true)
}

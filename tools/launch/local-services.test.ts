/*
 * Checks how ensureServices tells its own clone's services from whatever else holds the port. The
 * services' real program is bundled once and started on a port that was just free, while strangers
 * are small HTTP servers. A recognised clone gives undefined, and anything else on the port must
 * end in a rejection.
 */
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { bundleProgram } from '../../tests/support/machine/programs.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { ensureServices } from './local-services.mjs'

let program: string
beforeAll(async () => {
  program = await bundleProgram('services/main.ts')
})

async function aListener(listener?: RequestListener) {
  const server = createServer(listener)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => server.close().closeAllConnections())
  return { server, port: (server.address() as AddressInfo).port }
}

test('running services are taken only by their own clone', async () => {
  const { server, port } = await aListener()
  // Closing the listener leaves a port number that was free a moment ago, for the services to
  // take.
  await once(server.close(), 'close')
  const clone = { program, port, data: await temporaryFolder() }
  const services = await ensureServices(clone)
  onTestFinished(() => void services?.kill())

  expect(services).toBeDefined()
  expect(await ensureServices(clone)).toBeUndefined()
  // The new folder holds no run-id, so a second process is started, and it can't have the taken
  // port.
  await expect(ensureServices({ ...clone, data: await temporaryFolder() })).rejects.toThrow('not started')
})

test.each<[string, RequestListener]>([
  ['answers like the services', (_, response) => response.end('{"runId":"guessed"}')],
  ['never answers', () => {}],
])('a stranger on the port who %s keeps the application from starting', async (_, listener) => {
  const { port } = await aListener(listener)
  const data = await temporaryFolder()
  // Without a saved id the check would fail at reading the file, before the stranger is ever
  // asked.
  await writeFile(join(data, 'run-id'), 'of-the-last-run')

  await expect(ensureServices({ program, port, data })).rejects.toThrow('not started')
})

// The program of a cloud computer. The services start it confined, and write who it is as the first line of its input.

import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { CloudHost } from './cloud-host.ts'
import { openServiceLink } from './service-link.ts'

async function main(): Promise<void> {
  const input = createInterface({ input: process.stdin })
  const stopAsked = once(input, 'close')
  const [greeting] = await once(input, 'line')
  const link = await openServiceLink('/run/services/socket', JSON.parse(greeting))
  const host = await CloudHost.open({
    link,
    disk: '/computer',
    runtimeBinary: '/opt/virelo/runtime/bin/virelo-runtime',
  })
  await Promise.race([host.serve(), stopAsked])
  await host.close()
}

// One session's mishap must not end the others.
process.on('unhandledRejection', failure => console.error(failure))

main().then(
  () => process.exit(),
  failure => {
    console.error(failure)
    process.exit(1)
  },
)

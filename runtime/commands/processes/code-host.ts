// virelo-code-host <mark>: outlives the runtime in order to end what its commands started.
// Its standard input is a pipe that only the runtime holds, so it closes however the runtime ends.

import { endFamily } from './process-family.ts'

const [, , mark] = process.argv
if (!mark) {
  console.error('Usage: virelo-code-host <mark>')
  process.exit(2)
}

process.stdin.resume().on('close', async () => process.exit((await endFamily(mark)) ? 0 : 1))

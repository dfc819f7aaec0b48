// Installs one component, and dies right after its n-th change of the disk.

import files from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { openComponent } from './components.ts'

const { setting, lastStep } = JSON.parse(String(process.argv[2]))
let steps = 0

for (const name of ['link', 'rename', 'writeFile', 'mkdtemp', 'open'] as const) {
  const original = files[name] as (...args: unknown[]) => Promise<unknown>
  const counted = async (...args: unknown[]) => {
    const result = await original(...args)
    // An `open` counts as a change only with the flag `w`.
    const onlyReads = name === 'open' && args[1] !== 'w'
    if (onlyReads) return result
    steps++
    // The original call has finished by now, so step n is on the disk when the process dies.
    if (steps === lastStep) process.kill(process.pid, 'SIGKILL')
    return result
  }
  Object.assign(files, { [name]: counted })
}
// Without this, modules that import these functions by name would go on calling the uncounted
// originals.
syncBuiltinESMExports()

const { component, install } = openComponent(setting)
await component.initialize()
await install()

/*
 * Starts an installer in a child process that dies one disk change later in each round, then opens
 * the same folder in this process to judge what was left. Each round has a root of its own, so no
 * round builds on another's remains.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { bundleProgram } from '../support/machine/programs.ts'
import { publishBlender, publishOffice, publishScience, trustIn } from '../support/samples/small-components.ts'
import { startServices } from '../support/services.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { openComponent } from './components.ts'

let installer = ''
let unpacker = ''
beforeAll(async () => {
  installer = await bundleProgram('tests/component-kills/doomed-installer.ts')
  unpacker = await bundleProgram('workers/pixi-unpack.ts')
})

test.each([
  ['science', publishScience, 'absent', 'ready'],
  ['office', publishOffice, 'missing', 'ready'],
  ['blender', publishBlender, 'missing', 'downloaded'],
] as const)(
  'killed after each step, %s is installed whole or not at all, and the next try succeeds',
  async (name, publish, without, whole) => {
    const [services, folder] = await Promise.all([startServices(), temporaryFolder()])
    await publish(services)
    const found = new Set<string>()
    // If a run makes 12 counted changes, rounds 1 to 12 are killed and round 13 exits with 0,
    // which ends the loop.
    for (let lastStep = 1, wasKilled = true; wasKilled; lastStep++) {
      const setting = { name, root: join(folder, String(lastStep)), trust: trustIn(services), unpacker }
      const env = { ...process.env, TMPDIR: folder }
      const child = spawn(process.execPath, [installer, JSON.stringify({ setting, lastStep })], {
        env,
        stdio: 'inherit',
      })
      const [code, signal] = await once(child, 'exit')
      expect(signal ?? code).toBeOneOf(['SIGKILL', 0])
      wasKilled = Boolean(signal)

      const { component, install, use } = openComponent(setting)
      await component.initialize()
      found.add(component.state.phase)
      // A component found whole is not installed again, so `use` then tests exactly what the
      // killed process left.
      if (component.state.phase === without) await install()
      await use()
    }
    // A set keeps the order of first insertion, so early kills must leave nothing, later ones the
    // whole, and no third phase may appear.
    expect([...found]).toEqual([without, whole])
  },
  240_000,
)

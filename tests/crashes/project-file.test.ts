/*
 * Has a saving program killed in 20 rounds and expects that no round leaves the file in a third
 * state.
 */
import { expect, test } from 'vitest'
import { bundleProgram } from '../support/machine/programs.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { killWhileSaving } from './save-kills.ts'

test('a kill during a save leaves the old text or the new', async () => {
  const program = await bundleProgram('tests/crashes/endless-saver.ts')
  expect(await killWhileSaving(program, await temporaryFolder(), 20)).toBe(0)
})

/*
 * Runs one upload of 200 files through ten planned faults.
 */
import { expect, test } from 'vitest'
import { MiB } from '../../lib/pure/sizes.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { uploadUnderFaults } from './upload-under-faults.ts'

test('a tree arrives whole and once under kills, cuts, lost answers and expired addresses', async () => {
  // The seed changes from run to run; failed checks of the upload name it, so that its plan can be
  // repeated.
  const trial = { files: 200, largeBytes: 40 * MiB, faults: 10, seed: Date.now() % 1_000_000 }
  const { faults, presses } = await uploadUnderFaults({ ...trial, folder: await temporaryFolder() })
  expect(faults).toBe(10)
  expect(presses).toBeGreaterThan(2)
})

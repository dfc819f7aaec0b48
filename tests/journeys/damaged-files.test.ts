import { expect, test } from 'vitest'
import { aProjectWith } from '../support/journeys/files-journey.ts'
import { goodFiles, openDamagedFiles } from '../support/samples/damaged-files.ts'

test('each of 500 damaged files opens or is told of in a sentence', { timeout: 600_000 }, async () => {
  const { journey, folder } = await aProjectWith(await goodFiles())
  await journey.page.locator('[data-file-path="a.fasta"]').waitFor()
  const { opened, faults } = await openDamagedFiles(journey.page, folder, { count: 500 })
  expect(faults).toEqual([])
  // The damage is neither so slight that all open nor so heavy that none does.
  expect(opened).toBeGreaterThan(50)
  expect(opened).toBeLessThan(450)
})

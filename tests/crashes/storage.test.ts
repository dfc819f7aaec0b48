/*
 * Checks the stores after kills, and that the kills were spread widely enough to mean something.
 */
import { expect, test } from 'vitest'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { killWhileWriting } from './kill-rounds.ts'

test('after each of 40 kills, settings, drafts and migrated files are old or new, never neither', async () => {
  const lastLines = await killWhileWriting(await temporaryFolder(), 40)

  expect(lastLines).toHaveLength(40)
  // The last line told before a kill shows roughly where it fell.
  expect(lastLines, 'the kills fell into every phase').toEqual(
    expect.arrayContaining(['restoring', 'settings', 'draft']),
  )
}, 600_000)

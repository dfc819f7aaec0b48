/*
 * Runs the race once with a swapped folder and once with a swapped file, and expects no trace of
 * the outside.
 */
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { raceAgainstSwaps } from './swap-race.fixture.ts'

test.each(['folder', 'file'] as const)(
  'no action reaches outside while another process swaps a %s for a link',
  async swapped => {
    const { outcomes, escapes } = await raceAgainstSwaps(await temporaryFolder(), swapped, 3000)
    // Comparing with an empty list makes a failure print what escaped.
    expect(escapes).toEqual([])
    // The link was met, and some changes got past it.
    expect(outcomes).toEqual(expect.arrayContaining(['INVALID_PATH', 'null']))
  },
)

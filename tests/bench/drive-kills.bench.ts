/*
 * Uploads many small files and a large amount of data under deliberate faults, and reports how
 * many faults were withstood. All of it happens in a temporary folder, which is removed whether
 * the trial succeeds or throws.
 */
import { mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { GiB } from '../../lib/pure/sizes.ts'
import { uploadUnderFaults } from '../drive-kills/upload-under-faults.ts'
import type { Figure } from './measuring/figure.ts'

const goal = 100

export default async function* (): AsyncIterable<Figure> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'virelo-')))
  // The seed comes from the clock and lies between 0 and 999,999, so runs differ from one another.
  const trial = { folder, files: 10_000, largeBytes: 5 * GiB, faults: goal, seed: Date.now() % 1_000_000 }
  const { faults } = await uploadUnderFaults(trial).finally(() => rm(folder, { recursive: true }))
  const name = 'faults under which 10,000 files and 5 GiB arrived whole and once'
  yield { name, value: faults, unit: '', goal: { atLeast: goal } }
}

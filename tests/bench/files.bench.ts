/*
 * Times the listing of very large project folders, counts escapes while paths are swapped for
 * links, and then passes on the figures for previews. The first two call the application's modules
 * directly in this process and share one temporary folder, each part in its own subfolder. That
 * folder is gone before the previews start, as they bring their own installation.
 */
import { writeFileSync } from 'node:fs'
import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { sha256Hex } from '../../lib/sha256.ts'
import { raceAgainstSwaps } from '../../main/files/actions/swap-race.fixture.ts'
import { ProjectFiles } from '../../main/files/project-files.ts'
import { timePreviews } from './files/previews.ts'
import { durationMs, type Figure, median } from './measuring/figure.ts'

export default async function* (): AsyncIterable<Figure> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'virelo-')))
  try {
    yield* timeListings(folder)
    for (const swapped of ['folder', 'file'] as const) {
      const { outcomes, escapes } = await raceAgainstSwaps(join(folder, swapped), swapped, 30_000)
      const name = `escapes in ${outcomes.length} actions while a ${swapped} is swapped for a link`
      yield { name, value: escapes.length, unit: '', goal: { atMost: 0 } }
    }
  } finally {
    await rm(folder, { recursive: true })
  }
  yield* timePreviews()
}

async function* timeListings(root: string): AsyncIterable<Figure> {
  await fill(join(root, 'few'), 100)
  await fill(join(root, 'many'), 100_000)
  // A folder that has only just changed is never kept.
  await sleep(2100)

  const delays = monitorEventLoopDelay({ resolution: 1 })
  const first = []
  const next = []
  delays.enable()
  for (let round = 0; round < 5; round++) {
    // A new instance each round, so that the first page can't come from a listing that the last
    // round's instance kept.
    const sortWorkerPath = resolve('out/main/workers/sort-folder.js')
    const files = new ProjectFiles({ readProject: () => ({ roots: [{ path: root }] }), sortWorkerPath })
    const list = (path: string, offset = 0) =>
      durationMs(() => files.action({ kind: 'list', projectId: 'p', path, offset }))
    // The small folder's time stands for the fixed cost of a listing: 320 ms against 20 ms gives
    // 300 ms.
    first.push((await list('many')) - (await list('few')))
    next.push(await list('many', 200))
  }
  delays.disable()
  yield {
    name: 'first page of 100,000 files, later than of 100',
    value: median(first),
    unit: 'ms',
    goal: { atMost: 400 },
  }
  yield { name: 'its next page', value: median(next), unit: 'ms', goal: { atMost: 50 } }
  // The histogram counts in nanoseconds, so 30,000,000 becomes 30 ms.
  yield { name: 'longest stretch of the main thread', value: delays.max / 1e6, unit: 'ms', goal: { atMost: 50 } }
}

async function fill(folder: string, count: number): Promise<void> {
  await mkdir(folder)
  for (let index = 0; index < count; index++) {
    writeFileSync(join(folder, `sample_${index}_${sha256Hex(String(index)).slice(0, 6)}.fastq`), '')
  }
}

/*
 * Measures how the application's local storage affects its start, how long saving a setting takes,
 * and whether data outlives being killed while writing. The starts compare two installations, one
 * of them filled with sealed records beforehand; the saves and kills work in a temporary folder
 * without a window. The parts run one after another, so they don't disturb each other's times.
 * Everything on the disk is removed at the end, even after a failure.
 */
import { mkdir, mkdtemp, open, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { killWhileWriting } from '../crashes/kill-rounds.ts'
import { openProfile } from '../crashes/profile-services.ts'
import { Installation } from '../support/installation.ts'
import { durationMs, type Figure, median } from './measuring/figure.ts'

const starts = 15
const saves = 500
const kills = 1000

/** The first is among the folders that every start opens. */
const recordsByFolder = {
  'business-drafts/account': 100,
  'provider-image-refs/account': 3300,
  'collaboration-views/account': 3300,
  'telemetry/account': 3300,
}

export default async function* (): AsyncIterable<Figure> {
  const folder = await mkdtemp(join(tmpdir(), 'virelo-'))
  const empty = await Installation.create()
  const full = await Installation.create()
  try {
    yield await compareStarts(empty, full)
    yield* compareSaves(folder)
    // The number of rounds survived is the figure itself, and its goal is all of them.
    const survived = (await killWhileWriting(folder, kills)).length
    yield { name: 'kills after which the data was whole', value: survived, unit: '', goal: { atLeast: kills } }
  } finally {
    await Promise.all([empty.remove(), full.remove(), rm(folder, { recursive: true })])
  }
}

async function compareStarts(empty: Installation, full: Installation): Promise<Figure> {
  await storeRecords(full.userData)
  const ratios = []
  // Runs one round more than it keeps: 16 pairs of starts give 15 ratios.
  for (let round = 0; round <= starts; round++) {
    // Each ratio comes from two starts in direct succession, so slow changes in the machine's load
    // mostly cancel out. 1,050 ms against 1,000 ms gives 1.05.
    const ratio = (await timeStart(full)) / (await timeStart(empty))
    // The first start ever makes Chromium's profile.
    if (round > 0) ratios.push(ratio)
  }
  const name = 'start with 10,000 sealed records against an empty profile'
  return { name, value: median(ratios), unit: 'times', goal: { atMost: 1.1 } }
}

/**
 * Writes 100 and three times 3,300 files, the 10,000 in the figure's name. They are sealed with
 * the profile's own sealer, as the application's records are.
 */
async function storeRecords(userData: string): Promise<void> {
  const { sealer } = await openProfile(userData)
  for (const [folder, count] of Object.entries(recordsByFolder)) {
    for (let index = 0; index < count; index++) {
      const path = join(userData, folder, `direct-${index}.encrypted`)
      await mkdir(dirname(path), { recursive: true })
      await writeFile(path, await sealer.encrypt(JSON.stringify({ index, text: '草稿'.repeat(300) })))
    }
  }
}

/** Until the page is up and the local data is open, which is when the application says that it has started. */
async function timeStart(installation: Installation): Promise<number> {
  const begin = performance.now()
  // The clock is already running, so creating the process is counted.
  const { child, exited } = installation.launch()
  const started = new Promise<number>((resolve, reject) => {
    child.stdout?.on('data', text => text.includes('desktop-started') && resolve(performance.now() - begin))
    // An exit before the message fails the measurement with the output so far. The exit after the
    // kill below changes nothing, because the promise has been settled by then.
    void exited.then(() => reject(new Error(`The start failed:\n${installation.output}`)))
  })
  const startMs = await started
  child.kill()
  // The next start must not overlap with this process or find its profile still in use.
  await exited
  return startMs
}

async function* compareSaves(folder: string): AsyncIterable<Figure> {
  const { sealer, settings } = await openProfile(join(folder, 'settings'))
  // Sealed once and outside the timing, so the bare write costs nothing but the disk and has the
  // size of real settings.
  const bytes = await sealer.encrypt(JSON.stringify((await settings.read()).settings))
  const own: number[] = []
  const bare: number[] = []
  for (let revision = 0; revision < saves; revision++) {
    // Flips on every save, so that each one really changes the setting. The revision counts up
    // from 0 along with the saves, as the profile is new.
    const patch = { showReasoning: revision % 2 === 0 }
    own.push(await durationMs(() => settings.update({ accountRevision: 0, revision, patch })))
    // Follows each own save directly, so both meet the disk in a similar state.
    bare.push(await durationMs(() => writeSyncRename(join(folder, 'bare'), bytes)))
  }
  yield { name: 'saving one setting', value: median(own), unit: 'ms', goal: { atMost: 5 } }
  const name = 'saving one setting against a bare write, sync and rename'
  yield { name, value: median(own) / median(bare), unit: 'times', goal: { atMost: 2 } }
}

/**
 * The sync comes before the rename, so the final name doesn't come to stand for bytes that haven't
 * reached the disk. The temporary file lies in the same folder because a rename can't cross file
 * systems.
 */
async function writeSyncRename(path: string, bytes: Uint8Array): Promise<void> {
  const file = await open(`${path}.tmp`, 'w')
  await file.write(bytes)
  await file.sync()
  await file.close()
  await rename(`${path}.tmp`, path)
}

/*
 * Measures the desktop shell in three ways: its start and memory against bare Chromium, a small
 * call from the page and back, and the speed of 64 MiB bodies in both directions. The first two
 * launch the application, while the last starts a shell inside this process, in the folder of the
 * bare installation. They run in sequence and so don't compete for the machine. Both installations
 * are removed only when all are done.
 */
import { join } from 'node:path'
import { MiB } from '../../lib/pure/sizes.ts'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { startShell } from '../../shell/index.ts'
import { type ApplicationProcess, Installation } from '../support/installation.ts'
import { launchBare, servePlainPage } from './measuring/bare-chromium.ts'
import { type Figure, median } from './measuring/figure.ts'
import { sharedMemoryMb } from './measuring/process-costs.ts'
import { duringRun, inWindow } from './measuring/runs.ts'

const starts = 7
const bodyBytes = 64 * MiB

export default async function* (): AsyncIterable<Figure> {
  const ours = await Installation.create()
  const bare = await Installation.create()
  const site = await servePlainPage()
  try {
    yield* compareStarts(ours, bare, site.url)
    yield await timeCalls(ours)
    yield* timeLargeBodies(bare)
  } finally {
    site.close()
    await Promise.all([ours.remove(), bare.remove()])
  }
}

async function* compareStarts(ours: Installation, bare: Installation, url: string): AsyncIterable<Figure> {
  const pairs = []
  // Runs from 0 to `starts` inclusive, which makes eight rounds of which seven count.
  for (let round = 0; round <= starts; round++) {
    const own = await measureStart(ours, () => ours.launch())
    const plain = await measureStart(bare, () => launchBare(bare, url))
    // The first start ever makes the profile.
    if (round > 0) pairs.push({ own, plain })
  }
  // The ratio is taken within each round, between two starts close in time, and only then the
  // median. 700 ms against 500 gives 1.4, which just meets the goal.
  const paint = median(pairs.map(({ own, plain }) => own.paintMs / plain.paintMs))
  const memory = median(pairs.map(({ own, plain }) => own.memoryMb - plain.memoryMb))
  yield { name: 'start to first paint against bare Chromium', value: paint, unit: 'times', goal: { atMost: 1.4 } }
  yield { name: 'memory above bare Chromium', value: memory, unit: 'MB', goal: { atMost: 150 } }
}

function measureStart(installation: Installation, launch: () => ApplicationProcess) {
  // Read before `launch()` is called, and as wall-clock time, because the page's answer is one
  // too.
  const startedAt = Date.now()
  return duringRun(launch(), async () => {
    // Taken before this code goes into the window, so what it does there isn't in the figure. The
    // paint loses nothing by the wait, since the browser keeps the time of it.
    const memoryMb = await sharedMemoryMb(installation)
    const paintedAt = await inWindow(installation, async page => {
      const paint = await page.waitForFunction(() => performance.getEntriesByName('first-contentful-paint')[0])
      // `timeOrigin` is the wall-clock time at which the page's own clock began. With a launch at
      // 10,000, an origin of 10,300 and a paint at 250, the start took 550 ms.
      return paint.evaluate(entry => performance.timeOrigin + Number(entry?.startTime))
    })
    return { paintMs: paintedAt - startedAt, memoryMb }
  })
}

async function timeCalls(installation: Installation): Promise<Figure> {
  const samples = await duringRun(installation.launch(), () =>
    inWindow(installation, page => page.evaluate(callAgainAndAgain)),
  )
  return { name: 'a call over the bridge and back', value: median(samples), unit: 'ms', goal: { atMost: 1 } }
}

/** Runs in the page. */
async function callAgainAndAgain(): Promise<number[]> {
  const durations = []
  for (let call = 0; call < 2000; call++) {
    const start = performance.now()
    // Each call waits for the one before, so a sample is one full round trip without any queueing.
    await window.desktop.desktopPresence()
    durations.push(performance.now() - start)
  }
  return durations
}

/** No channel of the application echoes bytes, so this one runs the shell with two channels of its own. */
async function* timeLargeBodies({ folder, desktop }: Installation): AsyncIterable<Figure> {
  // Resolved through the shell's `end` callback, which tells the `finally` below that the shell is
  // done.
  const ended = deferred<unknown>()
  const identity = { name: 'Bench', scheme: 'bench', host: 'main', icon: 'out/renderer/brand/app-icon.png' }
  const shell = await startShell(
    {
      ...identity,
      backgroundColor: '#fff',
      userDataFolder: join(folder, 'bodies'),
      chromium: process.env.VIRELO_CHROMIUM,
    },
    { env: desktop.env, onEndSignal: () => () => {}, end: ended.resolve },
  )
  if (!shell) throw new Error('Another shell holds the folder')
  const body = new Uint8Array(bodyBytes).fill(1)
  shell.pages.serve(() => ({ status: 200, type: 'text/html', body: '<!doctype html>' }))
  shell.messages.handle('give', () => body)
  // Returns only the length, so that in this direction the large body crosses just once.
  shell.messages.handle('take', bytes => (bytes as Uint8Array).length)
  // The page makes its body once on loading, so filling 64 MiB isn't part of any transfer time.
  const preload = `globalThis.link = pageLink; globalThis.body = new Uint8Array(${bodyBytes}).fill(1)`
  const window = shell.createWindow({ width: 800, height: 600, minWidth: 1, minHeight: 1, preload })
  await window.load('bench://main/index.html')

  // Both scripts result in the number of bytes that arrived, so the speed is worked out from what
  // really came across.
  const ways = {
    '64 MiB to the page': `link.invoke('give').then(bytes => bytes.length)`,
    '64 MiB from the page': `link.invoke('take', body)`,
  }
  try {
    for (const [name, transfer] of Object.entries(ways)) {
      const speeds = []
      for (let round = 0; round < 7; round++) {
        const start = performance.now()
        const arrivedBytes = Number(await window.evaluate(transfer))
        // Bytes per 1,000 and per millisecond are decimal megabytes per second: 67,108,864 bytes
        // in 400 ms make about 168 MB/s.
        speeds.push(arrivedBytes / 1000 / (performance.now() - start))
      }
      yield { name, value: median(speeds), unit: 'MB/s', goal: { atLeast: 150 } }
    }
  } finally {
    shell.app.exit(0)
    // The caller removes the folder next, so the shell has to be finished with it first.
    await ended.promise
  }
}

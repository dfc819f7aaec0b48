/*
 * Compares the application's update download with a plain process that fetches the same file from
 * the same server. A large release is published once the application's first check is under way,
 * and the bare process has finished before the application begins. The application's download is
 * then timed through checkUpdates while its main thread and memory are watched.
 */
import { open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { runProgram } from '../../../lib/run-program.ts'
import { feedFolderPath } from '../../../services/releases/releases.ts'
import { Installation } from '../../support/installation.ts'
import { TestServices } from '../../support/services.ts'
import { durationMs, type Figure } from '../measuring/figure.ts'
import { inspectable, longestStretchMs } from '../measuring/main-thread.ts'
import { peakGrowthMb } from '../measuring/process-costs.ts'
import { inWindow, untilUndisturbed } from '../measuring/runs.ts'
import { silenceReminder, untilStarted } from './packaged-desktop.ts'

/** Prints how long it took. It has a process of its own, as the application has. */
const bareDownload = `
  const [url, path] = process.argv.slice(1)
  const { createHash } = await import('node:crypto')
  const { createWriteStream } = await import('node:fs')
  const { pipeline } = await import('node:stream/promises')
  const hash = createHash('sha512')
  const file = createWriteStream(path)
  const start = performance.now()
  const { body } = await fetch(url)
  await pipeline(body, async function* (chunks) {
    for await (const chunk of chunks) {
      hash.update(chunk)
      yield chunk
    }
  }, file)
  console.log(performance.now() - start)`

export async function* timeDownload(sizeBytes: number): AsyncIterable<Figure> {
  const services = await TestServices.start()
  const installation = await Installation.create({ serviceOrigin: services.origin, env: inspectable })
  try {
    await silenceReminder(installation)
    const run = installation.launch()
    await untilStarted(() => installation.output)
    // The check that follows a start must find nothing yet.
    while (services.requests(/\.yml$/).length === 0) await untilUndisturbed()
    // Published earlier, the release could already be downloading before the clock starts.
    const url = await publishLargeRelease(services, join(installation.folder, 'archive'), sizeBytes)

    const barePath = join(installation.folder, 'bare')
    // With --eval there is no script path in process.argv, so the address and the target start at
    // index 1, where the script slices.
    const bareArguments = ['--input-type=module', '--eval', bareDownload, url, barePath]
    const bareMs = Number(await runProgram(process.execPath, bareArguments, { timeoutMs: 600_000 }))
    // Gives the disk space back before the application writes its own copy.
    await rm(barePath)

    let ownMs = 0
    let growthMb = 0
    const stretchMs = await longestStretchMs(installation, run, () =>
      inWindow(installation, async page => {
        growthMb = await peakGrowthMb(run, async () => {
          ownMs = await durationMs(async () => {
            // The measured time is that of this one call, so it must last until the download is
            // done. Any phase but 'ready' at its return ends the benchmark rather than giving a
            // time that is too short.
            const checked = await page.evaluate(() => window.desktop.checkUpdates())
            if (!checked.ok || checked.value.phase !== 'ready') throw new Error(JSON.stringify(checked))
          })
        })
      }),
    )
    const name = `downloading ${sizeBytes / 1e9} GB`
    // Speeds are the inverse of times, hence the bare time on top: 4 s bare against 5 s in the
    // application gives 80 %, which just meets the goal.
    yield {
      name: `${name}, speed against a bare download`,
      value: (100 * bareMs) / ownMs,
      unit: '%',
      goal: { atLeast: 80 },
    }
    yield { name: `${name}, the main process's longest stretch`, value: stretchMs, unit: 'ms', goal: { atMost: 50 } }
    yield { name: `${name}, the main process grows by`, value: growthMb, unit: 'MB', goal: { atMost: 50 } }
  } finally {
    // The application goes before the services it talks to.
    await installation.remove()
    await services.close()
  }
}

async function publishLargeRelease(
  { office, origin }: TestServices,
  archive: string,
  sizeBytes: number,
): Promise<string> {
  const file = await open(archive, 'w')
  // Extends the empty file to the wanted size with zeros, without a gigabyte passing through this
  // process. The file is closed even if that fails.
  await file.truncate(sizeBytes).finally(() => file.close())
  await office.releases.publish({ version: '99.0.0', channel: 'stable', archive })
  return `${origin}${feedFolderPath('stable')}/${office.releases.find('stable')?.file}`
}

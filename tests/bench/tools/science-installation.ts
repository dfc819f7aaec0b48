/*
 * Installs the science environment through the window while the main process is watched, then does
 * the same work with plain tools: download, hash, unpack and health check. The first figure is the
 * ratio of the two durations, the others are what the watching found. The installation has to come
 * first, because the bare side takes its archive's address and hash from the deployment that it
 * left.
 */
import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { findCurrentDeployment } from '../../../main/components/science/deployments.ts'
import { verifyScienceManifest } from '../../../main/components/science/science-manifest.ts'
import { checkHealth } from '../../../main/components/science/science-tools.ts'
import type { ApplicationProcess, Installation } from '../../support/installation.ts'
import { trustIn } from '../../support/samples/small-components.ts'
import type { TestServices } from '../../support/services.ts'
import { durationMs, type Figure } from '../measuring/figure.ts'
import { longestStretchMs } from '../measuring/main-thread.ts'
import { peakGrowthMb } from '../measuring/process-costs.ts'
import { inWindow } from '../measuring/runs.ts'
import { install } from './install.ts'

export async function* timeScienceInstallation(
  installation: Installation,
  services: TestServices,
  run: ApplicationProcess,
): AsyncIterable<Figure> {
  // Awaited before the clocks start, so the time this takes is in none of the figures.
  await services.office.shelf.get('science')
  let installMs = 0
  let growthMb = 0
  // The measurements are nested, and the inner ones hand their results out through the two
  // variables above. Only the install call is inside durationMs, so setting up the other two isn't
  // timed.
  const stretchMs = await inWindow(installation, page =>
    longestStretchMs(installation, run, async () => {
      growthMb = await peakGrowthMb(run, async () => {
        installMs = await durationMs(() => install(page, 'science'))
      })
    }),
  )
  // An installation of 60 s against 40 s with bare tools gives 1.5, within the goal of 2.
  const ratio = installMs / (await bareMs(installation, services))
  yield {
    name: 'installing the science environment, against bare tools',
    value: ratio,
    unit: 'times',
    goal: { atMost: 2 },
  }
  yield { name: 'longest stretch of the main thread meanwhile', value: stretchMs, unit: 'ms', goal: { atMost: 50 } }
  yield { name: 'growth of the main process meanwhile', value: growthMb, unit: 'MB', goal: { atMost: 100 } }
}

/** The health scripts run in the installed environment, where they find their caches filled: that favours the bare side. */
async function bareMs({ userData, folder }: Installation, services: TestServices): Promise<number> {
  const root = join(userData, 'environments')
  const deployment = await findCurrentDeployment(root, envelope =>
    verifyScienceManifest(envelope, '0.1.0', trustIn(services)),
  )
  if (!deployment) throw new Error('No science environment is installed')
  const work = await mkdtemp(join(folder, 'bare-'))
  const tools = { unpacker: '', folder: resolve('resources/science') }
  // The work folder is removed after the clock has stopped, and also when a step fails.
  return durationMs(async () => {
    const hash = createHash('sha256')
    const body = Readable.from((await fetch(deployment.manifest.url)).body ?? [])
    // The listener hashes the chunks while the pipeline writes them, so the archive is read once.
    // The digest has to wait for the pipeline's end, when the last chunk is in.
    await pipeline(
      body.on('data', chunk => hash.update(chunk)),
      createWriteStream(join(work, 'archive.tar')),
    )
    if (hash.digest('hex') !== deployment.manifest.sha256) throw new Error('The bare download is damaged')
    await promisify(execFile)('tar', ['-xf', 'archive.tar'], { cwd: work })
    await checkHealth(tools, root, deployment, new AbortController().signal)
  }).finally(() => rm(work, { recursive: true }))
}

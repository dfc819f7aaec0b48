/*
 * Compares an update of a packaged desktop with an ordinary quit and start of the same
 * installation. Three rounds alternate the two, so that both see similar conditions, and the
 * medians make one figure: an ordinary median of 2000 ms allows the update 3000 ms.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { eventually } from '../../support/eventually.ts'
import { endApplication } from '../../support/samples/packages.ts'
import { durationMs, type Figure, median } from '../measuring/figure.ts'
import { untilUndisturbed } from '../measuring/runs.ts'
import { type PackagedDesktop, untilStarted } from './packaged-desktop.ts'

const rounds = 3

export async function* timeRestart([desktop]: PackagedDesktop[]): AsyncIterable<Figure> {
  if (!desktop) return
  const ordinary = [] as number[]
  const updating = [] as number[]
  for (let round = 0; round < rounds; round++) {
    ordinary.push(await timeQuitAndStart(desktop))
    updating.push(await timeUpdate(desktop))
  }
  const name = "from the helper's start to the new version's window, against a quit and a start plus 1 s"
  yield { name, value: median(updating), unit: 'ms', goal: { atMost: median(ordinary) + 1000 } }
}

async function timeQuitAndStart({ installation }: PackagedDesktop): Promise<number> {
  function start() {
    // Text left from an earlier start could otherwise pass for this one's.
    installation.output = ''
    const run = installation.launch()
    return untilStarted(() => installation.output).then(() => run)
  }
  await endApplication(installation)
  const { child, exited } = await start()
  await untilUndisturbed()
  return durationMs(async () => {
    // The old process has to be gone before the new one starts, so its shutdown is part of the
    // time.
    child.kill()
    await exited
    await start()
  })
}

/** Counted from the end of the preparation, which is a little before the helper starts. */
async function timeUpdate(desktop: PackagedDesktop): Promise<number> {
  const readPlan = await desktop.beginUpdate()
  const log = join(desktop.installation.userData, 'update-transactions', `${(await readPlan())?.id}`, 'launch.log')
  await eventually('the prepared update', async () => (await readPlan())?.phase !== 'created')
  // A log that cannot be read yet counts as empty, and the waiting goes on.
  const tookMs = await durationMs(() => untilStarted(() => readFile(log, 'utf8').catch(() => '')))
  // The log alone does not prove success, so the plan's phase decides.
  if ((await readPlan())?.phase !== 'confirmed') throw new Error(`The update failed:\n${await readFile(log, 'utf8')}`)
  await desktop.outcome()
  return tookMs
}

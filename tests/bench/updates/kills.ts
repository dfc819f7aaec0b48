import { setTimeout as sleep } from 'node:timers/promises'
import { seededRandom } from '../../support/random.ts'
import type { Figure } from '../figure.ts'
import { type PackagedDesktop, until } from './packaged-desktop.ts'

const phases = ['created', 'prepared', 'replacing', 'launching', 'confirmed']
const longestDelayMs = 2000

/** Kills the application, the helper, the new version or several of them, at some moment of an update. */
export async function* killInstallations(desktop: PackagedDesktop, trials: number): AsyncIterable<Figure> {
  const random = seededRandom(1)
  let version = (await desktop.outcome())?.version ?? ''
  let [losses, mostPresses] = [0, 0]
  for (let trial = 0; trial < trials; trial++) {
    const readPlan = await desktop.beginUpdate(version)
    const moment = trial % phases.length
    await until('the phase came', async () => phases.indexOf(`${(await readPlan())?.phase}`) >= moment)
    await sleep(random() ** 3 * longestDelayMs)
    const { parentPID, helperPID, launchedPID } = (await readPlan()) ?? {}
    const involved = (await desktop.installation.processes()).filter(({ pid }) =>
      [parentPID, helperPID, launchedPID].includes(pid),
    )
    const chosen = Math.floor(random() * involved.length)
    for (const victim of involved.filter((_, index) => index === chosen || random() < 0.25)) victim.kill()

    let [outcome, presses] = [await desktop.outcome(), 0]
    for (; !outcome && presses < 5; presses++) {
      desktop.installation.launch()
      outcome = await desktop.outcome()
    }
    if (!outcome) throw new Error(`Nothing starts after trial ${trial}:\n${desktop.installation.output.slice(-2000)}`)
    if (!outcome.hasItsWork) losses++
    mostPresses = Math.max(mostPresses, presses)
    version = outcome.version
  }
  const name = `${trials} updates killed at random`
  yield { name: `${name}, that end signed out or without their session`, value: losses, unit: '', goal: { atMost: 0 } }
  yield { name: `${name}, most presses of the launcher`, value: mostPresses, unit: '', goal: { atMost: 2 } }
}

/*
 * Takes several desktops through updates side by side, kills processes in the middle of each
 * update, and then launches the application until it is usable again. One desktop's updates follow
 * one another, as each starts from what the last one left. All outcomes go into a shared list, and
 * the figures are drawn from it when every desktop is done.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { forEachConcurrently } from '../../../lib/pure/waiting/for-each-concurrently.ts'
import { eventually } from '../../support/eventually.ts'
import { seededRandom } from '../../support/random.ts'
import type { Figure } from '../measuring/figure.ts'
import type { PackagedDesktop } from './packaged-desktop.ts'

const phases = ['created', 'prepared', 'replacing', 'launching', 'confirmed']
const longestDelayMs = 2000
const mostPresses = 5

/** Kills the application, the helper, the new version or several of them, at some moment of each update. */
export async function* killInstallations(desktops: PackagedDesktop[], killsEach: number): AsyncIterable<Figure> {
  const outcomes: Outcome[] = []
  await forEachConcurrently(desktops, desktops.length, async desktop => {
    // The seed comes from the desktop's position, so the desktops differ but each draws the same
    // numbers in the next benchmark.
    const random = seededRandom(1 + desktops.indexOf(desktop))
    for (let kill = 0; kill < killsEach; kill++) {
      // The phases take turns: 20 kills on a desktop give each of the five phases four.
      outcomes.push(await killDuringUpdate(desktop, phases[kill % phases.length] ?? '', random))
    }
  })
  const name = `${outcomes.length} updates killed at random`
  const losses = outcomes.filter(({ hasItsWork }) => !hasItsWork).length
  const presses = Math.max(...outcomes.map(outcome => outcome.presses))
  yield { name: `${name}, that end signed out or without their session`, value: losses, unit: '', goal: { atMost: 0 } }
  yield { name: `${name}, most presses of the launcher`, value: presses, unit: '', goal: { atMost: 2 } }
}

interface Outcome {
  hasItsWork: boolean
  /** How often the launcher had to be pressed. */
  presses: number
}

async function killDuringUpdate(desktop: PackagedDesktop, phase: string, random: () => number): Promise<Outcome> {
  const readPlan = await desktop.beginUpdate()
  // A later phase counts as well, since a short one may pass between two polls. Without a plan the
  // index is -1, below that of every listed phase.
  const hasCome = async () => phases.indexOf(`${(await readPlan())?.phase}`) >= phases.indexOf(phase)
  await eventually(`an update that is ${phase}`, hasCome)
  // The cube favours short delays: 0.5 becomes 250 ms, 0.9 becomes 1458 ms.
  await sleep(random() ** 3 * longestDelayMs)
  // Read again after the delay, as more processes may have been entered meanwhile.
  const { parentPID, helperPID, launchedPID } = (await readPlan()) ?? {}
  const involved = (await desktop.installation.processes()).filter(({ pid }) =>
    [parentPID, helperPID, launchedPID].includes(pid),
  )
  const chosen = Math.floor(random() * involved.length)
  // The chosen process is killed for certain, each other one with a chance of a quarter. If none
  // is running, nothing is killed.
  for (const victim of involved.filter((_, index) => index === chosen || random() < 0.25)) victim.kill()

  // The first look comes before any launch, so an installation that recovers by itself counts 0
  // presses.
  for (let presses = 0; presses <= mostPresses; presses++) {
    const outcome = await desktop.outcome()
    if (outcome) return { hasItsWork: outcome.hasItsWork, presses }
    desktop.installation.launch()
  }
  const { output } = desktop.installation
  throw new Error(`Nothing starts after a kill while the update was ${phase}:\n${output.slice(-2000)}`)
}

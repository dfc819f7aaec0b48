import { bundleProgram } from '../support/machine/programs.ts'
import { KillTrial, type Victim } from './kill-trial.ts'

const killsPerTrial = 6

/** Runs trials, a round of them side by side, until there have been that many kills. Returns whom they hit. */
export async function killWhileSending({ kills, sideBySide }: { kills: number; sideBySide: number }) {
  const programs = {
    desktop: await bundleProgram('tests/queue-kills/doomed-desktop.ts'),
    services: await bundleProgram('tests/queue-kills/doomed-services.ts'),
  }
  const killed: Victim[] = []
  let seed = 0
  const runTrial = () => new KillTrial({ programs, seed: ++seed, kills: killsPerTrial }).run()
  while (killed.length < kills) {
    const round = Array.from({ length: sideBySide }, runTrial)
    // A failure is reported only when the other trials have ended their processes too.
    await Promise.allSettled(round)
    killed.push(...(await Promise.all(round)).flat())
  }
  return killed
}

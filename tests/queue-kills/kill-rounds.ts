import { bundleProgram } from '../support/machine/programs.ts'
import { runTrials } from '../support/trials.ts'
import { KillTrial, type Victim } from './kill-trial.ts'

const killsPerTrial = 6

/** Runs trials, a round of them side by side, until there have been that many kills. Returns whom they hit. */
export async function killWhileSending(scale: { kills: number; sideBySide: number }): Promise<Victim[]> {
  const programs = {
    desktop: await bundleProgram('tests/queue-kills/doomed-desktop.ts'),
    services: await bundleProgram('tests/queue-kills/doomed-services.ts'),
  }
  return runTrials(scale, seed => new KillTrial({ programs, seed, kills: killsPerTrial }).run())
}

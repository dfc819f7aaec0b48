/*
 * Yields the figures on an installation's components, then the number of problems found in a batch
 * of troubled submissions. The science timing comes first and needs the run that inATask hands
 * over.
 */
import { trySubmissions } from '../sandbox-submissions/submission-trial.ts'
import type { Figure } from './measuring/figure.ts'
import { inATask } from './measuring/in-a-task.ts'
import { timeOfficePreview } from './tools/office-preview.ts'
import { timeScienceInstallation } from './tools/science-installation.ts'
import { timeStarts } from './tools/starts.ts'

const submissions = 500

export default async function* (): AsyncIterable<Figure> {
  yield* inATask(async function* (installation, services, run) {
    yield* timeScienceInstallation(installation, services, run)
    yield* timeOfficePreview(installation)
    // timeStarts launches the application itself for its samples, so this run has to be gone
    // first.
    run.child.kill()
    await run.exited
    yield* timeStarts(installation, services)
  })
  const problems = await trySubmissions(submissions)
  for (const problem of problems) console.error(problem)
  const name = `doubled, lost or unnoticed jobs and charges in ${submissions} troubled submissions`
  yield { name, value: problems.length, unit: '', goal: { atMost: 0 } }
}

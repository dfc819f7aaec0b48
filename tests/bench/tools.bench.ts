import type { Figure } from './measuring/figure.ts'
import { inATask } from './measuring/in-a-task.ts'
import { timeOfficePreview } from './tools/office-preview.ts'
import { timeScienceInstallation } from './tools/science-installation.ts'
import { timeStarts } from './tools/starts.ts'
import { submissionFigures } from './tools/submissions.ts'

export default async function* (): AsyncIterable<Figure> {
  yield* inATask(async function* (installation, services, run) {
    yield* timeScienceInstallation(installation, services, run)
    yield* timeOfficePreview(installation)
    run.child.kill()
    await run.exited
    yield* timeStarts(installation, services)
  })
  yield* submissionFigures(500)
}

import { timeLargeFolder } from './drive/large-folder.ts'
import { timeBridgeCalls, timeLargeFiles, timeSmallFiles, uploadManyUnderFaults } from './drive/uploads.ts'
import type { Figure } from './figure.ts'
import { inATask } from './in-a-task.ts'

export default async function* (): AsyncIterable<Figure> {
  yield* inATask(timeLargeFiles)
  yield* inATask(timeSmallFiles)
  yield* inATask(timeBridgeCalls)
  yield* timeLargeFolder()
  yield* uploadManyUnderFaults()
}

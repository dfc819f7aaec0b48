/*
 * Times large files in a running application first, and a large folder after that on its own.
 */
import { timeLargeFolder } from './drive/large-folder.ts'
import { timeLargeFiles } from './drive/uploads.ts'
import type { Figure } from './measuring/figure.ts'
import { inATask } from './measuring/in-a-task.ts'

export default async function* (): AsyncIterable<Figure> {
  yield* inATask(timeLargeFiles)
  yield* timeLargeFolder()
}

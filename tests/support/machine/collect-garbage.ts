import { setImmediate } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

/** For faults that show only once something that was held weakly is gone. */
export async function collectGarbage(): Promise<void> {
  setFlagsFromString('--expose-gc')
  // A weak reference holds its target until the task that used it has ended, and finalizers run in a task of their own.
  await setImmediate()
  runInNewContext('gc')()
  await setImmediate()
}

import { onTestFinished } from 'vitest'
import { newSleeper } from '../../tests/support/runtime/sleeper.ts'

/** Those that are left when the test ends are killed. */
export function aSleeper() {
  const sleeper = newSleeper()
  onTestFinished(sleeper.killAll)
  return sleeper
}

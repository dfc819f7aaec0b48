import { onTestFinished } from 'vitest'
import { setListenerFailureHandler } from '../../../lib/pure/emitter.ts'

/** For a test whose listener is meant to fail: the failures gather in the list, and don't fail the test. */
export function collectListenerFailures(): unknown[] {
  const failures: unknown[] = []
  onTestFinished(setListenerFailureHandler(error => failures.push(error)))
  return failures
}

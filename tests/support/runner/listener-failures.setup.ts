// An emitter only logs the failure of a listener, so a test would pass over it, and over an `expect` inside one.

import { afterAll, beforeEach, onTestFinished } from 'vitest'
import { setListenerFailureHandler } from '../../../lib/pure/emitter.ts'

const failures: Error[] = []

setListenerFailureHandler((cause, eventName) => {
  failures.push(new Error(`A listener of "${eventName}" failed`, { cause }))
})

function throwFirstFailure(): void {
  const [first] = failures.splice(0)
  if (first) throw first
}

// Registered first, so that it runs after the test's own tidying up.
beforeEach(() => onTestFinished(throwFirstFailure))
afterAll(throwFirstFailure)

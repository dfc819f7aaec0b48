import type { Preventable } from '../interface/application.ts'

/** Tells the listeners of a step, and returns whether it may go on. */
export function isAllowed(tell: (event: Preventable) => void): boolean {
  let allowed = true
  tell({
    preventDefault() {
      allowed = false
    },
  })
  return allowed
}

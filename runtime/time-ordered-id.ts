import { newId } from '../lib/pure/clock.ts'

/** A UUID of version 7. The client reads the time of a message from its id. */
export function timeOrderedId(nowMs: number): string {
  const time = Math.floor(nowMs).toString(16).padStart(12, '0')
  return `${time.slice(0, 8)}-${time.slice(8)}-7${newId().slice(15)}`
}

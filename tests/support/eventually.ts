import { setTimeout as sleep } from 'node:timers/promises'

type Found<Value> = Value | undefined | false

interface Patience {
  everyMs?: number
  limitMs?: number
}

/** Asks until `find` returns something. Benches and trials wait with it, which have no test runner. */
export async function eventually<Value>(
  what: string,
  find: () => Found<Value> | Promise<Found<Value>>,
  { everyMs = 10, limitMs = 200_000 }: Patience = {},
): Promise<Value> {
  for (const deadline = performance.now() + limitMs; performance.now() < deadline; await sleep(everyMs)) {
    const found = await find()
    if (found) return found
  }
  throw new Error(`Waited in vain for ${what}`)
}

import { within } from '../../../../lib/waiting/within.ts'

/** Fails with the code once the limit has passed. The work goes on. */
export async function withinLimit<T>(limitMs: number, code: string, work: Promise<T>): Promise<T> {
  const done = await within(
    limitMs,
    work.then(value => ({ value })),
  )
  if (!done) throw new Error(code)
  return done.value
}

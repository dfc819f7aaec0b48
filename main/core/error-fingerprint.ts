import { sha256Hex } from '../../lib/sha256.ts'

/** Equal for errors thrown from the same place, whatever their messages say. */
export function errorFingerprint(failure: unknown): string | undefined {
  if (!(failure instanceof Error)) return undefined
  const frames = (failure.stack ?? '').split('\n').filter(line => /^\s+at /.test(line))
  return sha256Hex(`${failure.name}\n${frames.slice(0, 20).join('\n')}`)
}

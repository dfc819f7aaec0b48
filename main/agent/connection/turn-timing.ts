/*
 * Merges a turn's partial timing into what was known before, turning the runtime's seconds into
 * milliseconds.
 */
import type { TurnTiming } from '../../../common/conversation/index.ts'
import type { RuntimeTurn } from '../../../common/runtime/index.ts'

const isDuration = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0
/**
 * 12.5 gives 12500. Zero, negative or non-numeric input gives undefined, so the earlier time
 * stands.
 */
const toMs = (seconds: unknown) => (isDuration(seconds) && seconds > 0 ? seconds * 1000 : undefined)

/** What the runtime leaves out stays as it was known. */
export function mergeTurnTiming(turn: Partial<RuntimeTurn>, previous?: TurnTiming): TurnTiming {
  const startedAt = toMs(turn.startedAt) ?? previous?.startedAt
  const completedAt = toMs(turn.completedAt) ?? previous?.completedAt
  // An end before the start counts as 0 ms. A valid duration from the runtime wins over this one.
  const measured = startedAt && completedAt ? Math.max(0, completedAt - startedAt) : previous?.durationMs
  const durationMs = isDuration(turn.durationMs) ? turn.durationMs : measured
  return { startedAt, completedAt, durationMs, status: turn.status ?? previous?.status ?? 'inProgress' }
}

export type { Push, RegisterHandler } from './bridge/channel-types.ts'
export { errorFingerprint } from './error-fingerprint.ts'
export { logEvent } from './log.ts'
export {
  createTraceContext,
  deterministicEventId,
  recordObservation,
  setObservationSink,
  type TraceContext,
} from './observations.ts'

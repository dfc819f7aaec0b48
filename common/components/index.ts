export {
  type BlenderAction,
  type ComponentAction,
  type ComponentPhase,
  type ComponentStatus,
  isBusyPhase,
  type ScienceAction,
} from './component-status.ts'
export type { SignedEnvelope, TrustedKeys } from './signed-envelope.ts'

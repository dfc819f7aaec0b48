export {
  type BlenderAction,
  type ComponentAction,
  type ComponentPhase,
  type ComponentStatus,
  isBusyPhase,
  type ScienceAction,
} from './component-status.ts'
export * from './research-directory.ts'
export * from './sandbox.ts'

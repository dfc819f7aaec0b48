export {
  browserControlErrorText,
  browserControlTarget,
  buildControlLease,
  type ControlLease,
  controlErrorApplies,
} from './browser-control.ts'
export { refreshTaskStatus, sendBrowserTaskControl, useTaskStatus, useTaskStatusFreshness } from './use-task-status.ts'

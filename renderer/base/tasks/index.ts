export {
  browserControlErrorText,
  browserControlTarget,
  buildControlLease,
  type ControlLease,
  controlErrorApplies,
  isLastingControlError,
} from './browser-control.ts'
export { taskStatusOf } from './task-status-of.ts'
export { refreshTaskStatus, sendBrowserTaskControl, useTaskStatus, useTaskStatusFreshness } from './use-task-status.ts'

export * from './activity-rules.ts'
export { initialNoticeState, type NoticeState } from './notice-state.ts'
export * from './telemetry-rules.ts'
export { initialUpdateState, type UpdateState } from './update-state.ts'

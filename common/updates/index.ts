export { initialNoticeState, type NoticeState } from './notice-state.ts'
export { initialUpdateState, type UpdateState } from './update-state.ts'

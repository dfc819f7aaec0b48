export { addDraftSession } from './draft-session.ts'
export type { HomeHost } from './home-host.ts'
export { newSession } from './new-session.ts'
export { reportedSubmission, submitHome } from './submit-home.ts'

export { Approvals } from './approvals.ts'

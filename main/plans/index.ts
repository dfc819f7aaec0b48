export { startPlans } from './start.ts'

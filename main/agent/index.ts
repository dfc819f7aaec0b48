export { RuntimeClient } from './runtime-client.ts'

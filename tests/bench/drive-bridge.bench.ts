/*
 * Passes the timing of bridge calls to inATask, which supplies the application.
 */
import { timeBridgeCalls } from './drive/uploads.ts'
import { inATask } from './measuring/in-a-task.ts'

export default () => inATask(timeBridgeCalls)

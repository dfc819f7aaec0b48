/*
 * Passes the timing of small files to inATask, which supplies the application.
 */
import { timeSmallFiles } from './drive/uploads.ts'
import { inATask } from './measuring/in-a-task.ts'

export default () => inATask(timeSmallFiles)

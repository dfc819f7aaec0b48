import { timeBridgeCalls } from './drive/uploads.ts'
import { inATask } from './in-a-task.ts'

export default () => inATask(timeBridgeCalls)

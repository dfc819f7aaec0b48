/*
 * Connects the task controller to hand-overs: it lists status entries from the current browser
 * states, runs each user request in an object of its own, and pauses tasks for sleep.
 */
import type { HandOverPort } from '../../task-control/browser-task-controller.ts'
import { HandOverRequest, type HandOverRequestDependencies } from './hand-over-request.ts'
import { listStatusEntries } from './status-entries.ts'

/** The task controller's part in a hand-over. */
export function createHandOverPort(dependencies: HandOverRequestDependencies): HandOverPort {
  const { researchBrowser, sessionManager } = dependencies
  return {
    listEntries: (tasks, { accountKey }) =>
      listStatusEntries(sessionManager, accountKey, researchBrowser.taskControlStates(), tasks),
    carryOut: (request, steps) => new HandOverRequest(request, steps, dependencies).carryOut(),
    pauseForSleep() {
      for (const { taskId } of researchBrowser.collaborationStates()) {
        // Not awaited, so the loop reaches the remaining tasks without waiting for this pause.
        void researchBrowser.handOver?.control.of(taskId).pauseQuietly('recovery', '设备已休眠，请确认后继续。')
      }
    },
  }
}

import type { Unsubscribe } from '../../../lib/pure/emitter.ts'

/** Saves what the window holds before the desktop opens that task in it. Rejects when it must not be opened. */
type TaskNavigationPreparer = (taskId: string) => Promise<void>

let preparer: TaskNavigationPreparer | undefined

export function registerTaskNavigationPreparer(next: TaskNavigationPreparer): Unsubscribe {
  preparer = next
  return () => {
    if (preparer === next) preparer = undefined
  }
}

export async function prepareTaskNavigation(taskId: string): Promise<void> {
  await preparer?.(taskId)
}

// The desktop has selected a task, and the workspace page may not be there yet to show it.
const taskKey = 'vrd-browser-open-task'
const viewKey = 'vrd-browser-open-target'

export function handOverTask(taskId: string, view: string): void {
  sessionStorage.setItem(taskKey, taskId)
  sessionStorage.setItem(viewKey, view)
}

export function takeHandedOverTask(): { taskId: string; view: string | null } | undefined {
  const taskId = sessionStorage.getItem(taskKey)
  const view = sessionStorage.getItem(viewKey)
  if (!taskId) return undefined
  sessionStorage.removeItem(taskKey)
  sessionStorage.removeItem(viewKey)
  return { taskId, view }
}

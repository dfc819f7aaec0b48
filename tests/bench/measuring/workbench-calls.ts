/*
 * Drives the workbench through the page's desktop bridge: one function sends a request and throws
 * if it is refused, the other polls snapshots.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { WorkbenchRequest, WorkbenchView } from '../../../common/workbench/index.ts'

export function act(page: Page, request: WorkbenchRequest): Promise<WorkbenchView> {
  return page.evaluate(async request => {
    const result = await window.desktop.workbench(request)
    if (!result.ok) throw new Error(result.message)
    return result.value as WorkbenchView
  }, request)
}

export async function untilAllEnded(page: Page): Promise<void> {
  const isRunning = async () => {
    const view = await window.desktop.workbench({ kind: 'snapshot' })
    return view.ok && view.value.sessions.some(({ status }) => status === 'starting' || status === 'running')
  }
  // The sleep comes first, which gives a session just asked for time to show up as starting.
  do await sleep(200)
  while (await page.evaluate(isRunning))
}

import type { BrowserTaskRecord } from '../../../common/browser/index.ts'
import { aBrowser } from '../research-browser.fixture.ts'
import { HandOver } from './hand-over.ts'

/** A browser in which agent and user take turns. The agent has opened a tab in `task`, and holds it. */
export async function aDrivenTab(stored: Record<string, BrowserTaskRecord> = {}) {
  const setting = await aBrowser(stored, { createHandOver: browser => new HandOver(browser) })
  const { handOver } = setting.browser
  if (!handOver) throw new Error('The browser is closed')
  const { ownerEpoch } = await setting.state()
  const control = handOver.control.of('task')
  const asAgent = (request: object) => handOver.driver.agentAction({ ...request, taskId: 'task', ownerEpoch })
  const { executionId } = await asAgent({ kind: 'create', url: 'https://a.org/' })
  const page = setting.lastPage()
  page.finishLoad({ title: '甲' })
  return { ...setting, handOver, driver: handOver.driver, control, asAgent, page, tabId: executionId ?? '' }
}

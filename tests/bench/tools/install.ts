/*
 * Starts a component's installation from inside the page and asks for its status about every 100
 * ms, until it is ready or a failure is thrown.
 */
import type { Page } from 'playwright-core'

export function install(page: Page, component: 'science' | 'officeComponent'): Promise<void> {
  return page.evaluate(async component => {
    await window.desktop[component]('install')
    for (;;) {
      await new Promise(resolve => setTimeout(resolve, 100))
      const status = await window.desktop[component]('status')
      if (!status.ok) throw new Error(status.message)
      if (status.value.phase === 'error') throw new Error(status.value.message)
      if (status.value.phase === 'ready') return
    }
  }, component)
}

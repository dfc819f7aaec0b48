/*
 * Opens the workspace page in a browser window against a fake desktop, and hands the test the
 * fakes together with the page. The fakes are attached before the window opens; the page is given
 * back once the conversation is on view and the button for the files has caught up with the given
 * fields.
 */
import type { Page } from 'playwright-core'
import type { WorkbenchView } from '../../../common/workbench/index.ts'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'
import { MemoryDrafts } from '../../../tests/support/window/memory-drafts.ts'
import { FakeProjectFolder } from '../../files/project-folder.fixture.ts'
import { StandingDesktop } from '../../shell/desktop.fixture.ts'
import { FakeSessionManager } from '../workbench/session-manager.fixture.ts'

export const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** Returns the function that shows the workspace page in a browser, with a view that has these fields. */
export function workspacePages(options?: { scrollBars: boolean }) {
  const openWindow = headlessWindows(options)
  return async (fields: Partial<WorkbenchView> = {}, platform?: string) => {
    const fake = new StandingDesktop()
    new MemoryDrafts().serveOn(fake)
    const manager = new FakeSessionManager(fake)
    // Set before the window opens, so that the page's first view has these fields already.
    manager.fields = fields
    const folder = new FakeProjectFolder(fake)
    const page = await openWindow(fake, { platform })
    await page.locator('.sidebar').waitFor()
    fake.push('vrd:desktop-navigate', 'tasks')
    await page.getByRole('button', { name: '关闭运行状态' }).click()
    await page.locator('#vrd-task-conversation').waitFor()
    // Only a `projectId` of null waits for a disabled button; left out, it counts as a project and
    // the button must be enabled.
    await page.getByRole('button', { name: '文件', exact: true, disabled: fields.projectId === null }).waitFor()
    return { fake, manager, folder, page }
  }
}

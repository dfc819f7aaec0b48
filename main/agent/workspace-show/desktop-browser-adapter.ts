/*
 * Carries out two tools for the agent: showing something in the window, and looking up entries in
 * the research directory. Every call passes an access gate and has its arguments validated before
 * any work starts. A lookup then reads the directory and returns one page of it, while a show
 * sends a request through the bridge and judges the reply. Access is checked again after the slow
 * step, so a result isn't returned to a caller who has lost access meanwhile.
 */
import type { WorkspaceShowRequest } from '../../../common/agent/index.ts'
import type { DirectoryAnswer, DirectoryRequest } from '../../../common/components/index.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { openBrowserAccessGate } from '../tools/browser/browser-access-gate.ts'
import { dynamicToolSuccess } from '../tools/browser/browser-result.ts'
import { validateBrowserToolArgs } from '../tools/browser/validate-browser-args.ts'
import type { BrowserAdapter, BrowserCallContext, ReadBrowserAccess } from '../tools/index.ts'
import { type DirectoryArguments, directoryPage } from './directory-page.ts'
import type { WorkspaceShowBridge } from './workspace-show-bridge.ts'

const showLimitMs = 15_000

export interface ResearchBrowserPort {
  access: ReadBrowserAccess
  /** Loads the task's tabs. */
  openBrowserTask(taskId: string): Promise<unknown>
}

export interface DesktopBrowserAdapterDependencies extends ResearchBrowserPort {
  bridge: WorkspaceShowBridge
  readDirectory(locale: DirectoryRequest['locale']): Promise<DirectoryAnswer | null>
  clock: Clock
}

type Target = Pick<WorkspaceShowRequest, 'view' | 'path'>

/** The browser tools that the desktop carries out itself. */
export function createDesktopBrowserAdapter(dependencies: DesktopBrowserAdapterDependencies) {
  const { access, openBrowserTask, bridge, readDirectory, clock } = dependencies

  async function lookUp(asked: DirectoryArguments, check: () => Promise<unknown>) {
    const directory = await readDirectory(asked.locale)
    // Comes before the test for a missing directory, so lost access is reported in preference to
    // `DIRECTORY_UNAVAILABLE`.
    await check()
    if (!directory) throw new Error('DIRECTORY_UNAVAILABLE')
    return directoryPage(directory.data, asked)
  }

  async function execute(tool: string, args: unknown, context: Pick<BrowserCallContext, 'owner' | 'taskId' | 'check'>) {
    if (tool !== 'workspace_show' && tool !== 'research_directory') throw new Error('BROWSER_TOOL_RETIRED')
    const recheckAccess = await openBrowserAccessGate(access, context.owner, tool, args)
    // The caller's own check runs first; the access recheck follows only if that one passes.
    const check = () => context.check().then(recheckAccess)
    await check()
    const asked: unknown = validateBrowserToolArgs(tool, args)
    if (tool === 'research_directory') return dynamicToolSuccess(tool, await lookUp(asked as DirectoryArguments, check))
    const { view, path } = asked as Target
    // The task's tabs are loaded before the window is asked to show them.
    if (view === 'web') await openBrowserTask(context.taskId)

    // An empty `path` is left out altogether. With the clock at 1,000, `expiresAt` becomes 16,000.
    const request = {
      requestId: newId(),
      taskId: context.taskId,
      view,
      ...(path && { path }),
      expiresAt: clock.now() + showLimitMs,
    }
    const reply = await bridge.show(request, context)
    await check()
    // Without a path, `file_status` is not looked at. With one, anything but `previewed` fails,
    // under the window's own error if it gave one.
    if (!reply.view_visible || reply.error || (path && reply.file_status !== 'previewed')) {
      throw new Error(reply.error ?? 'PREVIEW_FAILED')
    }
    return dynamicToolSuccess(tool, reply)
  }
  return { access, execute } satisfies BrowserAdapter
}

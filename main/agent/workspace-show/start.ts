/*
 * Connects the show bridge to the main window and builds the browser adapter on top of it.
 * Requests go out as pushes, and replies come back through a registered handler. The adapter
 * exists before the research browser does, so its browser calls wait on a promise that
 * `connectResearchBrowser` resolves.
 */
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import type { DesktopCore } from '../../core/index.ts'
import {
  createDesktopBrowserAdapter,
  type DesktopBrowserAdapterDependencies,
  type ResearchBrowserPort,
} from './desktop-browser-adapter.ts'
import { WorkspaceShowBridge } from './workspace-show-bridge.ts'

type StartDependencies = Pick<DesktopCore, 'mainWindow' | 'push' | 'registerHandler' | 'clock'> &
  Pick<DesktopBrowserAdapterDependencies, 'readDirectory'>

export function startWorkspaceShow({ mainWindow, push, registerHandler, readDirectory, clock }: StartDependencies) {
  function isWindowVisible(): boolean {
    const window = mainWindow.current
    // Without a window the first comparison is false, so the bridge treats that as not visible.
    return window?.isVisible() === true && !window.isMinimized() && window.isFocused()
  }
  const bridge = new WorkspaceShowBridge({
    isWindowVisible,
    push: request => push('vrd:workspace-show', request),
    clock,
  })
  registerHandler('vrd:workspace-show-reply', reply => {
    bridge.acknowledge(reply)
    return null
  })
  // The browser needs the window and the sessions, which come later and need this adapter.
  const browser = deferred<ResearchBrowserPort>()
  const browserAdapter = createDesktopBrowserAdapter({
    // A call made before the browser is connected waits for it instead of failing.
    access: async owner => (await browser.promise).access(owner),
    openBrowserTask: async taskId => (await browser.promise).openBrowserTask(taskId),
    bridge,
    readDirectory,
    clock,
  })
  return { browserAdapter, connectResearchBrowser: browser.resolve }
}

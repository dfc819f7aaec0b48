import type { AppSettings, DesktopCore } from '../../core/index.ts'
import { createDesktopBrowserAdapter } from './desktop-browser-adapter.ts'
import { WorkspaceShowBridge } from './workspace-show-bridge.ts'

interface StartDependencies extends Pick<DesktopCore, 'mainWindow' | 'push' | 'registerHandler' | 'clock'> {
  appSettings: Pick<AppSettings, 'browserAccess'>
}

export function startWorkspaceShow({ mainWindow, push, registerHandler, clock, appSettings }: StartDependencies) {
  function isWindowVisible(): boolean {
    const window = mainWindow.current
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
  return {
    browserAdapter: createDesktopBrowserAdapter({ access: owner => appSettings.browserAccess(owner), bridge, clock }),
  }
}

/*
 * Connects the local preview to the rest of the main process. It builds the view from the
 * functions it needs, sends requests from the window to it and pushes its state back. It also
 * closes the view when the window navigates or its page goes, the account switches, or the app
 * shuts down.
 */
import type { MainWindow } from '../../../shell/index.ts'
import type { AccountClient, AccountSwitch } from '../../account/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import type { ProjectFiles } from '../project-files.ts'
import { LocalPreviewView } from './local-preview-view.ts'

interface StartDependencies extends Pick<DesktopCore, 'shell' | 'registerHandler' | 'push' | 'shutdown'> {
  window: MainWindow
  account: AccountClient
  accountSwitch: AccountSwitch
  projectFiles: ProjectFiles
}

export function startLocalPreview(dependencies: StartDependencies): void {
  const { shell, window, account, accountSwitch, projectFiles, registerHandler, push, shutdown } = dependencies
  const view = new LocalPreviewView({
    guests: shell.guests,
    window,
    findAccountKey: () => account.findAccountKey(),
    authorize: () => account.requireLocalSession({ allowCached: true }),
    // The empty path stands for the project itself; just its root is used.
    projectRoot: async projectId => (await projectFiles.path(projectId, '')).root,
    tell: state => push('vrd:browser-preview-state', state),
  })
  const close = () => view.close()
  // The caller gets null on success, whatever the action returns; results travel through `tell`. A
  // failed action still rejects.
  registerHandler('vrd:browser-preview', request => view.action(request).then(() => null))
  window.events.on('navigation', close)
  window.events.on('page-destroyed', close)
  accountSwitch.steps.enrol('close-local-preview', close)
  shutdown.add('local-preview', close)
}

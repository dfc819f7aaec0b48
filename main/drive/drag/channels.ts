/*
 * Connects the window's drag messages to FileDragOut. Prepare and drop are requests with an
 * answer; start and release are one-way messages, so a failed start is pushed back as an event of
 * its own. Calls carry the sender's page id, which ties a ticket to the page that uses it.
 */
import type { Sends } from '../../../common/bridge/index.ts'
import { DesktopError, invalidInput, toDesktopError } from '../../../common/errors/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import type { Sender } from '../../../shell/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import { drawDragIcon } from './drag-icon.ts'
import type { FileDragOut } from './file-drag-out.ts'

export type DragChannelDependencies = Pick<
  DesktopCore,
  'shell' | 'gate' | 'state' | 'mainWindow' | 'registerHandler' | 'push'
>

export function registerDragChannels(dependencies: DragChannelDependencies, drags: FileDragOut): void {
  const { shell, gate, state, mainWindow, registerHandler, push } = dependencies

  // A one-way message doesn't pass the gate, so its checks are made here.
  async function startDrag(ticket: unknown, sender: Sender): Promise<void> {
    gate.checkBridgeSender(sender)
    // While an account is being restored or the policy blocks the app, no file may leave, even
    // with a ticket prepared earlier.
    if (state.restoringAccount || state.notices.policy.state === 'blocked') {
      throw new DesktopError('UNAVAILABLE', '当前无法拖出文件。')
    }
    if (typeof ticket !== 'string') throw invalidInput('文件引用无效。')
    // The window is looked up only when the path is ready. If it has closed by then, no drag
    // starts.
    await drags.start(ticket, sender.pageId, path => mainWindow.current?.startFileDrag(path, drawDragIcon()))
  }

  registerHandler('vrd:file-drag-prepare', (request, pageId) => drags.prepare(request, pageId))
  registerHandler('vrd:file-drag-drop', (request, pageId) => {
    const { paths, projectId } = fieldsOf(request)
    const isOneFile = Array.isArray(paths) && paths.length === 1
    // A drop of several files, or one without a project, is answered with null and never reaches
    // `resolveDrop`.
    return isOneFile && typeof projectId === 'string' ? drags.resolveDrop(paths[0], projectId, pageId) : null
  })
  shell.messages.listen('vrd:file-drag-start' satisfies keyof Sends, ([ticket], sender) => {
    // Nobody waits for this promise, so without the handler a failure would be an unhandled
    // rejection and the page would not hear of it.
    startDrag(ticket, sender).catch(error => {
      const failure = { ticket: typeof ticket === 'string' ? ticket : '', message: toDesktopError(error).message }
      // The failure goes to the main window, so one caused by another sender is not shown there.
      if (mainWindow.isMainPage(sender)) push('vrd:file-drag-error', failure)
    })
  })
  shell.messages.listen('vrd:file-drag-release' satisfies keyof Sends, ([ticket], sender) => {
    // A release from any other page is ignored without an error.
    if (mainWindow.isMainPage(sender)) drags.release(ticket, sender.pageId)
  })
}

/*
 * Connects the resource library to the app through three window channels, one for transfers and
 * two for browsing. Transfers are set up first: their staging folder is removed before the object
 * that uses it exists, and a one-second timer then calls its guard until shutdown. The browsing
 * channels follow, and their requests reach the browser only after a session check and a check of
 * the build.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import type { Dialogs } from '../../../shell/index.ts'
import type { AccountServices } from '../../account/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import type { ConvertOffice } from '../../files/index.ts'
import { LibraryBrowser } from './library-browser.ts'
import { LibraryTransfers } from './library-transfers.ts'

interface LibraryDependencies
  extends Pick<DesktopCore, 'shell' | 'paths' | 'shutdown' | 'runningWork' | 'registerHandler'>,
    Pick<AccountServices, 'account' | 'businessRequests' | 'libraryRequests'> {
  convertOfficeForAccount: ConvertOffice
  buildInfo: { libraryAvailable: boolean }
}

const guardIntervalMs = 1000

export async function startLibrary(dependencies: LibraryDependencies): Promise<void> {
  await startTransfers(dependencies)
  registerBrowserChannels(dependencies)
}

async function startTransfers(dependencies: LibraryDependencies): Promise<void> {
  const { shell, paths, shutdown, runningWork, registerHandler } = dependencies
  const stagingRoot = join(paths.userData, 'resource-transfers')
  // Clears what an earlier run left behind. With `force` a missing folder is no error, but any
  // other failure rejects and ends the start before a channel is registered.
  await rm(stagingRoot, { recursive: true, force: true })
  const transfers = new LibraryTransfers({
    ...dependencies,
    stagingRoot,
    office: dependencies.convertOfficeForAccount,
    save: name => shell.dialogs.showSaveDialog({ title: '保存资源', defaultPath: name }),
    confirm: (name, sizeBytes) => confirmLargePreview(shell.dialogs, name, sizeBytes),
  })
  const timers = new Timers()
  timers.every(guardIntervalMs, () => void transfers.guard())
  runningWork.add('desktop-operation', () => transfers.active)
  shutdown.add('shutdown-hooks', () => {
    // The timer is closed before the transfers that it calls are disposed of.
    timers.close()
    return transfers.dispose()
  })
  registerHandler('vrd:resource-transfer', request => transfers.action(request))
}

function registerBrowserChannels(dependencies: LibraryDependencies): void {
  const { registerHandler, account, buildInfo } = dependencies
  const browser = new LibraryBrowser(dependencies)

  async function whenOpen<Result>(read: () => Promise<Result>): Promise<Result> {
    // The session comes first, so a failed session check is what the user sees even where the
    // library is unavailable. `read` is a function so that nothing is requested until both checks
    // have passed.
    await account.requireSession()
    if (!buildInfo.libraryAvailable) throw new DesktopError('NOT_IMPLEMENTED', '资源库将在下一版本开放。')
    return read()
  }

  registerHandler('vrd:library-list', folderId => whenOpen(() => browser.list(folderId)))
  registerHandler('vrd:library-preview', id => whenOpen(() => browser.preview(id)))
}

/**
 * Button 0 is both the default and the cancel answer, so only button 1 gives true. A size of
 * 31457280 bytes is shown as 30.0 MiB.
 */
async function confirmLargePreview(dialogs: Dialogs, name: string, sizeBytes: number): Promise<boolean> {
  const pressed = await dialogs.showMessageBox({
    type: 'question',
    title: '打开大文件',
    message: '此文件超过建议预览大小，仍要打开吗？',
    detail: `${name} · ${(sizeBytes / MiB).toFixed(1)} MiB；加载可能较慢。`,
    buttons: ['取消', '仍然打开'],
    defaultId: 0,
    cancelId: 0,
  })
  return pressed === 1
}

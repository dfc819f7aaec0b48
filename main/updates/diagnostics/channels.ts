/*
 * Connects the diagnostics to the handlers that the desktop core registers. Diagnostics may be
 * absent: the status is then null, while reporting, creating and exporting fail with an error.
 * Arguments go on unchecked, as the error reports validate what they are given.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import { replaceChosenFile } from '../../../lib/files/replace-chosen-file.ts'
import type { AccountClient } from '../../account/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import type { Diagnostics } from './start.ts'

interface ChannelDependencies extends Pick<DesktopCore, 'shell' | 'registerHandler'> {
  account: AccountClient
  diagnostics?: Diagnostics
}

export function registerDiagnosticsChannels({
  shell,
  registerHandler,
  account,
  diagnostics,
}: ChannelDependencies): void {
  function required(): Diagnostics {
    if (!diagnostics) throw new DesktopError('DIAGNOSTICS_UNAVAILABLE', '当前实例未启用远程诊断。')
    return diagnostics
  }

  registerHandler('vrd:report-error', report => {
    if (!diagnostics) throw new DesktopError('REPORT_UNAVAILABLE', '错误记录将在登录后上报。')
    return diagnostics.reports.reportError(report)
  })
  registerHandler('vrd:diagnostic-status', async () =>
    diagnostics ? { ...(await diagnostics.queue.status()), reports: diagnostics.reports.recent() } : null,
  )
  registerHandler('vrd:diagnostic-create', async () => {
    // Comes before the check for diagnostics, so without a session that error is the one thrown.
    await account.requireLocalSession({ allowCached: true })
    return required().reports.createReport()
  })
  registerHandler('vrd:diagnostic-export', async () => {
    const { queue } = required()
    const filters = [{ name: 'JSON', extensions: ['json'] }]
    const path = await shell.dialogs.showSaveDialog({
      title: '导出诊断信息',
      defaultPath: 'vrd-diagnostics.json',
      filters,
    })
    // A cancelled dialog gives null, which the caller can tell from the true of a written file.
    if (!path) return null
    // Collected after the dialog, so it includes what was recorded while that was open.
    const text = JSON.stringify(await queue.exportCurrent(), null, 2)
    await replaceChosenFile(path, { prefix: '.vrd-diagnostics-', write: file => file.writeFile(text) })
    return true as const
  })
}

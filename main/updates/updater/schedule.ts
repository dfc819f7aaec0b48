/*
 * Decides when the updater checks by itself and when the user is reminded of an update that was
 * found. The first check comes shortly after startup and later ones about every six hours. The
 * reminder runs beside them, prompted by changes of the updater, by window focus and by a timer,
 * and it keeps its own limit on how often it asks.
 */
import { randomInt } from 'node:crypto'
import { join } from 'node:path'
import { isEnterpriseEdition } from '../../../common/build.ts'
import type { MainWindow } from '../../../shell/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import type { UpdateInstallTransaction } from '../install/install-transaction.ts'
import { isDevelopmentInstance } from './start.ts'
import { UpdateReminder } from './update-reminder.ts'
import type { Updater } from './updater.ts'

interface ScheduleDependencies
  extends Pick<
    DesktopCore,
    'shell' | 'paths' | 'clock' | 'state' | 'push' | 'mainWindow' | 'shutdown' | 'startupTimers'
  > {
  window: MainWindow
  updater: Updater
  installTransaction: UpdateInstallTransaction
}

const firstCheckMs = 4000
const checkIntervalMs = 6 * 60 * 60_000
/** So that a laboratory's computers, started together, don't all ask at once. */
const checkSpreadMs = 60_000
const reminderTickMs = 60_000

export async function scheduleUpdates(dependencies: ScheduleDependencies): Promise<void> {
  // Neither checks nor reminders are scheduled here; such an instance shows its idle message
  // instead.
  if (isEnterpriseEdition || isDevelopmentInstance) return
  const { updater, installTransaction, startupTimers } = dependencies
  startReminder(dependencies)
  const lastResult = await installTransaction.lastResult()
  // Shown before the first check is scheduled, so the outcome of the last installation can be read
  // before a check replaces it.
  if (lastResult) updater.showIdle(lastResult)
  startupTimers.after(firstCheckMs, () => updater.check())
  // The random part is drawn once per start, which gives a fixed interval between 21,600,000 and
  // 21,659,999 ms for this run.
  startupTimers.every(checkIntervalMs + randomInt(checkSpreadMs), () => updater.check())
}

function startReminder(dependencies: ScheduleDependencies): void {
  const { shell, paths, clock, state, push, mainWindow, window, shutdown, startupTimers, updater } = dependencies
  const reminder = new UpdateReminder({
    file: join(paths.userData, 'update-reminder.json'),
    clock,
    // Evaluated anew on each call, because the window can lose focus or shutdown can begin while
    // the reminder waits for its file.
    eligible: () =>
      !state.isShuttingDown && mainWindow.current !== undefined && window.isVisible() && window.isFocused(),
    async show(version) {
      const button = await shell.dialogs.showMessageBox({
        type: 'info',
        title: '发现新版本',
        message: `新版本 ${version} 可用`,
        detail: '请前往版本更新页面查看并安装。稍后会每隔 6 小时提醒一次。',
        buttons: ['前往版本更新', '稍后'],
        cancelId: 1,
      })
      // Closing the dialog without a choice yields cancelId, 1, and so counts as later.
      return button === 0
    },
    open: () => push('vrd:desktop-navigate', 'updates'),
  })
  // Neither the events nor the timer handle a rejected promise, so a failed write is caught here
  // and ends as a warning.
  const tick = () => reminder.tick(updater.state).catch(() => console.warn('Update reminder could not be saved.'))
  updater.events.on('visible-change', tick)
  window.events.on('focus', tick)
  // Focus and update events can both fail to come for hours while the window stays open, and this
  // tick notices within a minute that a reminder is due.
  startupTimers.every(reminderTickMs, tick)
  shutdown.events.on('begin', () => reminder.close())
}

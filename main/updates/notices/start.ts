/*
 * Wires the notice service into the desktop. Its changes are copied into the shared state, and
 * three handlers let a caller read that state, refresh it or record a receipt. An account switch,
 * regained focus and the computer's resume from sleep each prompt the service anew. It is started
 * last, once the listeners are in place, and closed through the shutdown list.
 */
import { join } from 'node:path'
import { sendsReports } from '../../../common/build.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import type { AccountServices, AccountSwitch } from '../../account/index.ts'
import type { BuildInfo, DesktopCore } from '../../core/index.ts'
import type { Updater } from '../updater/updater.ts'
import { NoticeService } from './notice-service.ts'

interface StartDependencies
  extends Pick<DesktopCore, 'shell' | 'paths' | 'clock' | 'state' | 'presence' | 'shutdown' | 'registerHandler'>,
    Pick<AccountServices, 'account' | 'noticeRequests'> {
  sealer: Sealer
  buildInfo: BuildInfo
  accountSwitch: AccountSwitch
  updater: Pick<Updater, 'selectedChannel'>
}

export function startNotices(dependencies: StartDependencies) {
  const { shell, paths, state, presence, shutdown, registerHandler, buildInfo, accountSwitch, updater } = dependencies
  const notices = new NoticeService({
    ...dependencies,
    cachePath: join(paths.userData, 'vrd-notices-cache.encrypted'),
    installationIdPath: join(paths.userData, 'vrd-installation-id.encrypted'),
    client: { version: buildInfo.version, platform: shell.app.platform, architecture: process.arch, locale: 'zh-CN' },
    // Asked through a function, so a channel chosen while the program runs counts at the next
    // read. 'latest' is reported as 'beta', while the other channels go by their own name.
    readChannel: () => (updater.selectedChannel === 'latest' ? 'beta' : updater.selectedChannel),
    development: !sendsReports,
  })
  notices.events.on('change', changed => {
    state.notices = changed
  })
  registerHandler('vrd:notice-state', () => notices.state)
  registerHandler('vrd:notice-refresh', () => notices.refresh())
  registerHandler('vrd:notice-event', receipt => notices.record(receipt))
  accountSwitch.steps.enrol('refresh-notices', () => notices.accountChanged())
  shutdown.add('notice-service', () => notices.close())

  // A presence change can arrive while the window simply stays focused. Comparing with the
  // previous value wakes the service on the step from unfocused to focused, and not on the events
  // in between.
  let wasFocused = false
  presence.events.on('change', ({ focused }) => {
    if (focused && !wasFocused) notices.wake()
    wasFocused = focused
  })
  shell.power.on('resume', () => notices.wake())
  notices.start()
  return { notices }
}

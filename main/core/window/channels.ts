import { invalidInput } from '../../../common/errors/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import type { RegisterHandler } from '../bridge/channel-types.ts'
import type { PresenceCoordinator } from './presence-coordinator.ts'
import type { WindowPreferences } from './window-preferences.ts'

export function registerWindowChannels(dependencies: {
  registerHandler: RegisterHandler
  presence: PresenceCoordinator
  windowPreferences: WindowPreferences
}): void {
  const { registerHandler, presence, windowPreferences } = dependencies

  registerHandler('vrd:desktop-presence', () => presence.presence())

  registerHandler('vrd:window-preferences', patch => {
    if (patch === undefined) return windowPreferences.snapshot()
    if (fieldsOf(patch).closeAction !== 'background') throw invalidInput('无效的窗口设置。')
    return windowPreferences.update({ closeAction: 'background' })
  })
}

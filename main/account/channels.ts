import { standardError } from '../../common/errors/index.ts'
import { fieldsOf } from '../../lib/pure/records.ts'
import type { RegisterHandler } from '../core/index.ts'
import type { AccountServices } from './account-services.ts'
import type { WindowRequests } from './business/window-requests.ts'
import type { BusinessChangeFeed } from './changes/business-change-feed.ts'
import type { CollaborationNotifier } from './notifiers/collaboration-notifier.ts'
import type { AccountSwitch } from './switching/account-switch.ts'

interface AccountChannelDependencies
  extends Pick<AccountServices, 'signInDesk' | 'registrationMaterials' | 'authTransport'> {
  registerHandler: RegisterHandler
  accountSwitch: AccountSwitch
}

interface BusinessChannelDependencies extends Pick<AccountServices, 'account' | 'businessRequests'> {
  registerHandler: RegisterHandler
  windowRequests: WindowRequests
}

export function registerAccountChannels(dependencies: AccountChannelDependencies): void {
  const { registerHandler, accountSwitch, signInDesk, registrationMaterials, authTransport } = dependencies
  registerHandler('vrd:login', request => accountSwitch.switchAccount(() => signInDesk.login(request)))
  registerHandler('vrd:register', request => accountSwitch.switchAccount(() => signInDesk.register(request)))
  registerHandler('vrd:logout', request => accountSwitch.logout(request))
  registerHandler('vrd:recover-account', request => accountSwitch.recoverAccount(request))
  registerHandler('vrd:recover-connection', async () => {
    await accountSwitch.recoverConnection()
    return null
  })
  registerHandler('vrd:registration-code', request => signInDesk.registrationCode(request))
  registerHandler('vrd:password-recovery', request => signInDesk.passwordRecovery(request))
  registerHandler('vrd:registration-agreements', () => registrationMaterials.registrationAgreements())
  registerHandler('vrd:registration-document', key => registrationMaterials.registrationDocument(key))
  registerHandler('vrd:avatar-library', () => registrationMaterials.avatarLibrary())
  registerHandler('vrd:auth-diagnostics', () => authTransport.diagnostics())
}

export function registerBusinessChannels(dependencies: BusinessChannelDependencies): void {
  const { registerHandler, account, businessRequests, windowRequests } = dependencies
  registerHandler('vrd:business-request', (request, pageId) => windowRequests.send(request, pageId))
  registerHandler('vrd:cancel-business-request', (request, pageId) => {
    const { requestId, revision } = fieldsOf(request)
    businessRequests.manager.cancel(requestId, pageId, revision)
    return null
  })
  registerHandler('vrd:business-diagnostics', () => {
    if (account.signedInRevision === undefined) throw standardError('LOGIN_REQUIRED')
    return businessRequests.manager.diagnostics()
  })
}

/** The enterprise edition has neither of the two, and nothing to do when its window says what it shows. */
export function registerChangeChannels(
  registerHandler: RegisterHandler,
  dependencies: { changeFeed?: BusinessChangeFeed; collaborationNotifier?: CollaborationNotifier },
): void {
  registerHandler('vrd:business-sync', request => {
    dependencies.changeFeed?.subscribe(request)
    return null
  })
  registerHandler('vrd:desktop-viewing', request => {
    dependencies.collaborationNotifier?.viewingConversation(request)
    return null
  })
}

/*
 * Connects the account's services to what the desktop shows. An event from the change feed goes to
 * the collaboration notifier first and to the window after it, while the notifier's own output
 * becomes desktop notices and an unread count on an emitter. A timer makes the three followers
 * reconcile, changed settings reach the two notifiers, and shutdown closes all three. The
 * enterprise edition has no followers and keeps only the notices and the handlers.
 */
import type { BusinessChangePage, BusinessChangesEvent } from '../../../common/account/index.ts'
import { isEnterpriseEdition } from '../../../common/build.ts'
import { normalizeNotificationPreferences } from '../../../common/settings/index.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import {
  type AppSettings,
  type DesktopCore,
  DesktopNotices,
  type DesktopNoticesDependencies,
} from '../../core/index.ts'
import type { AccountDrafts } from '../account-drafts.ts'
import type { AccountServices } from '../account-services.ts'
import { BusinessChangeFeed } from '../changes/business-change-feed.ts'
import { registerChangeChannels } from '../channels.ts'
import { BillingNoticeClaimer } from './billing-notice-claimer.ts'
import { CollaborationNotifier } from './collaboration-notifier.ts'

interface StartDependencies
  extends DesktopNoticesDependencies,
    Pick<DesktopCore, 'registerHandler' | 'clock' | 'state' | 'shutdown' | 'startupTimers'>,
    Pick<AccountServices, 'account' | 'businessRequests'> {
  appSettings: AppSettings
  drafts: AccountDrafts
  applyCollaborationChanges(page: BusinessChangePage, revision: number): Promise<void>
}

export interface Notifiers {
  desktopNotices: DesktopNotices
  /** For the tray, which is made later. */
  unreadMessages: Emitter<{ change: [count: number] }>
}

const reconcileIntervalMs = 1000

export function startNotifiers(dependencies: StartDependencies): Notifiers {
  const { account, registerHandler, shell, push, presence, mainWindow, closeConfirmation } = dependencies
  const desktopNotices: DesktopNotices = new DesktopNotices(
    { shell, push, presence, mainWindow, closeConfirmation },
    {
      // `followers` is declared further down, because building it needs `desktopNotices`. The
      // arrow looks it up only when a notice is resolved; reading it during this construction
      // would throw, as the constant has no value yet. In the enterprise edition it stays
      // undefined and nothing resolves.
      resolve: notice => followers?.collaborationNotifier.resolve(notice),
      signedInRevision: () => account.signedInRevision,
    },
  )
  const notifiers: Notifiers = { desktopNotices, unreadMessages: new Emitter() }
  const followers = isEnterpriseEdition ? undefined : followServices(dependencies, notifiers)
  registerChangeChannels(registerHandler, followers ?? {})
  registerHandler('vrd:desktop-open-conversation', notice => desktopNotices.openConversationFromNotice(notice))
  return notifiers
}

/** The three that listen to the services for as long as somebody is signed in. */
function followServices(dependencies: StartDependencies, { desktopNotices, unreadMessages }: Notifiers) {
  const { account, businessRequests, drafts, appSettings, clock, state, shutdown, shell, presence } = dependencies
  // `preferences` is a function, so each call asks `appSettings` again instead of holding the
  // values from startup.
  const shared = { account, businessRequests, drafts, clock, preferences: () => appSettings.notificationPreferences() }

  const collaborationNotifier = new CollaborationNotifier({
    ...shared,
    output: {
      presence: () => presence.presence(),
      unread: count => unreadMessages.emit('change', count),
      show: desktopNotices.showDesktopNotice,
      clear: desktopNotices.clearDesktopNotices,
    },
  })
  const billingClaimer = new BillingNoticeClaimer({
    ...shared,
    supported: () => shell.notifications.isSupported(),
    show: (body, silent, revision) =>
      shell.notifications.show({ title: 'Virelo · 云端电脑', body, silent }).events.on('click', () => {
        // A click can come long after the notice. If the account has changed since, the revisions
        // differ and the window stays where it is.
        if (account.signedInRevision === revision) presence.show()
      }),
  })
  // The order matters: when the notifier rejects, the window isn't told and the feed gets the
  // failure. The revision is compared after the wait, since the account may have changed
  // meanwhile, and the window must not get the former account's changes.
  async function emit(event: BusinessChangesEvent) {
    await collaborationNotifier.receive(event)
    if (event.revision === account.signedInRevision) dependencies.push('vrd:business-changes', event)
  }
  const changeFeed = new BusinessChangeFeed({
    ...shared,
    emit,
    // Pages of other domains have nothing to apply here and simply succeed.
    apply: async (domain, page, revision) => {
      if (domain === 'collaboration') await dependencies.applyCollaborationChanges(page, revision)
    },
  })

  dependencies.startupTimers.every(reconcileIntervalMs, () => {
    // A skipped round needs no making up, as the timer comes round again a second later.
    if (state.isShuttingDown || state.restoringAccount) return
    for (const follower of [changeFeed, collaborationNotifier, billingClaimer]) follower.reconcile()
  })
  for (const notifier of [collaborationNotifier, billingClaimer]) {
    appSettings.events.on('change', ({ settings }) =>
      notifier.preferencesChanged(normalizeNotificationPreferences(settings)),
    )
    shutdown.add('notifiers', () => notifier.close())
  }
  shutdown.add('change-feed', () => changeFeed.close())
  // The billing claimer isn't returned because the channels have no use for it. The timer, the
  // settings listener and the shutdown task keep it alive.
  return { changeFeed, collaborationNotifier }
}

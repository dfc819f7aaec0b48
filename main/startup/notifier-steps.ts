/*
 * Starts the desktop notices and, outside the enterprise edition, the change feed, the
 * collaboration notifier and the billing claimer behind them. A timer makes these three reconcile,
 * and events from the feed pass through the notifier before they reach the window. The account's
 * signed-in revision tells whether an event or a notice still belongs to whoever is signed in now.
 */
import type { BusinessChangesEvent } from '../../common/account/index.ts'
import { isEnterpriseEdition } from '../../common/build.ts'
import { normalizeNotificationPreferences } from '../../common/settings/index.ts'
import { Emitter } from '../../lib/pure/emitter.ts'
import {
  BillingNoticeClaimer,
  BusinessChangeFeed,
  CollaborationNotifier,
  registerChangeChannels,
} from '../account/index.ts'
import { type AppSettings, DesktopNotices } from '../core/index.ts'
import type { DraftStore } from '../sessions/index.ts'
import type { Account } from './account-steps.ts'

type Ground = Account & { appSettings: AppSettings; drafts: DraftStore }

export interface Notifiers {
  desktopNotices: DesktopNotices
  /** For the tray, which is made later. */
  unreadMessages: Emitter<{ change: [count: number] }>
}

const reconcileIntervalMs = 1000

export function startNotifiers(made: Ground): Notifiers {
  const { account, registerHandler } = made
  const notifiers: Notifiers = {
    desktopNotices: new DesktopNotices(made, {
      // `followers` is declared further down, so this must not be called before `followServices`
      // has returned. The `?.` is for the enterprise edition, which has no followers.
      resolve: notice => followers?.collaborationNotifier.resolve(notice),
      signedInRevision: () => account.signedInRevision,
    }),
    unreadMessages: new Emitter(),
  }
  const followers = isEnterpriseEdition ? undefined : followServices(made, notifiers)
  // The channels are registered even without followers, so that the window's requests find a
  // handler in both editions.
  registerChangeChannels(registerHandler, followers ?? {})
  registerHandler('vrd:desktop-open-conversation', notice =>
    notifiers.desktopNotices.openConversationFromNotice(notice),
  )
  return notifiers
}

/** The three that listen to the services for as long as somebody is signed in. */
function followServices(made: Ground, { desktopNotices, unreadMessages }: Notifiers) {
  const { account, businessRequests, drafts, appSettings, clock, state, shutdown } = made
  const preferences = () => appSettings.notificationPreferences()
  const neighbours = { account, businessRequests, drafts, clock, preferences }

  const collaborationNotifier = new CollaborationNotifier({
    ...neighbours,
    output: {
      presence: () => made.presence.presence(),
      unread: count => unreadMessages.emit('change', count),
      show: desktopNotices.showDesktopNotice,
      clear: desktopNotices.clearDesktopNotices,
    },
  })
  const billingClaimer = new BillingNoticeClaimer({
    ...neighbours,
    supported: () => made.shell.notifications.isSupported(),
    show: (body, silent, revision) => showBillingNotice(made, { body, silent }, revision),
  })
  async function emit(event: BusinessChangesEvent) {
    await collaborationNotifier.receive(event)
    // The sign-in may have changed while the notifier was at work. An event of revision 4 is not
    // pushed if the account has meanwhile moved on to 5.
    if (event.revision === account.signedInRevision) made.push('vrd:business-changes', event)
  }
  const changeFeed = new BusinessChangeFeed({ ...neighbours, emit })

  made.startupTimers.every(reconcileIntervalMs, () => {
    // A tick during the restore or the shutdown is skipped, not made up for; the next one comes a
    // second later.
    if (state.isShuttingDown || state.restoringAccount) return
    for (const follower of [changeFeed, collaborationNotifier, billingClaimer]) follower.reconcile()
  })
  for (const notifier of [collaborationNotifier, billingClaimer]) {
    // The notifiers read their preferences on demand through `preferences`; this tells them of a
    // change at once.
    appSettings.events.on('change', ({ settings }) =>
      notifier.preferencesChanged(normalizeNotificationPreferences(settings)),
    )
    shutdown.add('notifiers', () => notifier.close())
  }
  shutdown.add('change-feed', () => changeFeed.close())
  return { changeFeed, collaborationNotifier }
}

function showBillingNotice(
  { shell, account, presence }: Ground,
  notice: { body: string; silent: boolean },
  revision: number,
) {
  shell.notifications.show({ title: 'Virelo · 云端电脑', ...notice }).events.on('click', () => {
    // A notice can be clicked long after it was shown, when somebody else may be signed in. The
    // window then stays as it is.
    if (account.signedInRevision === revision) presence.show()
  })
}

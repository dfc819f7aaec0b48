/*
 * Ties the message notices to the signed-in account. Events from the feed and reports from the
 * window go to a `NotifierSession`, which lasts for one sign-in revision and does the actual work.
 * `reconcile` replaces that session when its requests are no longer current, and `receive` and
 * `viewingConversation` call it first, so neither works with a session of an earlier sign-in.
 * `resolve` doesn't, and fails if no session matches the notice.
 */
import {
  type BusinessChangesEvent,
  type DesktopNotice,
  isConversationRef,
  isDesktopNotice,
} from '../../../common/account/index.ts'
import type { NotificationPreferences } from '../../../common/settings/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import {
  BackgroundRequests,
  type BackgroundRequestsDependencies,
  backgroundOwners,
} from '../business/background-requests.ts'
import { NotificationSettingsCache } from './notification-settings-cache.ts'
import { NotifierSession, type NotifierSessionDependencies } from './notifier-session.ts'

interface CollaborationNotifierDependencies extends BackgroundRequestsDependencies, NotifierSessionDependencies {
  preferences: () => Promise<NotificationPreferences>
}

/** Tells the user of new messages, one notice for each conversation, and keeps the unread badge right. */
export class CollaborationNotifier {
  private readonly settings: NotificationSettingsCache
  private session: NotifierSession | undefined
  private closed = false

  constructor(private readonly dependencies: CollaborationNotifierDependencies) {
    this.settings = new NotificationSettingsCache(dependencies.preferences)
  }

  /** Makes the session follow the account. One whose state couldn't be read is begun again at the next call. */
  reconcile(): void {
    if (this.closed || this.session?.requests.isCurrent) return
    this.reset()
    const revision = this.dependencies.account.signedInRevision
    if (revision === undefined) return
    const requests = new BackgroundRequests(this.dependencies, backgroundOwners.collaborationNotifier, revision)
    const session = new NotifierSession(requests, this.settings, this.dependencies)
    this.session = session
    // The failure may arrive after another session has begun, which must not be reset for it.
    session.ready.catch(() => this.session === session && this.reset())
  }

  async receive(event: BusinessChangesEvent): Promise<void> {
    if (event.domain !== 'collaboration' || !event.online) return
    this.reconcile()
    // An event of an earlier sign-in is dropped silently, as is one that comes while nobody is
    // signed in.
    if (this.session?.requests.revision === event.revision) await this.session.receive(event)
  }

  viewingConversation(request: unknown): void {
    this.reconcile()
    const { revision, conversation } = fieldsOf(request)
    if (revision !== this.session?.requests.revision || !(conversation === null || isConversationRef(conversation))) {
      throw new Error('INVALID_CONVERSATION_PRESENCE')
    }
    // With nobody signed in, a request without a revision passes the check above, because both
    // sides are undefined.
    if (this.session) this.session.viewing = conversation
  }

  /** Checks that a notice can still be opened, and adds what the window needs to open it. */
  async resolve(notice: unknown): Promise<DesktopNotice> {
    // Kept in a local variable, since `reset` may clear the field during the waits below.
    const { session } = this
    if (!isDesktopNotice(notice) || session?.requests.revision !== notice.revision) throw unavailable()
    const { conversation } = notice
    await session.ready
    const message = await session.reads.findMessage(notice)
    if (!message) throw unavailable()
    if (conversation.kind === 'group') return notice
    const friend = await session.reads.findFriend(conversation.id, message.created_at)
    if (!friend) throw unavailable()
    return { ...notice, friend }
  }

  preferencesChanged(settings: NotificationPreferences): void {
    this.settings.changed(settings)
    if (settings.messageNotificationsEnabled) return
    // Waiting entries are marked and not removed, and switching notices on again doesn't take the
    // mark off.
    this.session?.backlog.cancelAll()
    this.dependencies.output.clear()
  }

  close(): void {
    this.closed = true
    this.reset()
  }

  private reset(): void {
    this.settings.reset()
    if (!this.session) return
    this.session.close()
    this.session = undefined
    // Reached only if there was a session, so repeated calls while signed out don't clear the
    // output each time.
    this.dependencies.output.clear()
    this.dependencies.output.unread(0)
  }
}

function unavailable(): Error {
  return new Error('NOTIFICATION_UNAVAILABLE')
}

/*
 * Puts the messenger together: joins the table definitions of its parts into one script, and
 * constructs the parts in an order in which each finds what it needs. Conversations, notifications
 * and attachments come first and are handed to nearly all the others in `shared`.
 */
import type { Accounts } from '../account/accounts.ts'
import type { Avatars } from '../avatars/avatars.ts'
import type { ChangeLog } from '../changes/change-log.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { Capabilities, capabilityTables } from './capabilities.ts'
import { Conversations, conversationTables } from './conversations/conversations.ts'
import { Groups } from './conversations/groups.ts'
import { Preferences } from './conversations/preferences.ts'
import { Attachments, attachmentTables } from './files/attachments.ts'
import { Previews } from './files/previews/previews.ts'
import { Comments, commentTables } from './messages/comments.ts'
import { MessagePins, messagePinTables } from './messages/message-pins.ts'
import { Messages, messageTables } from './messages/messages.ts'
import { ReadMarks } from './messages/read-marks.ts'
import { FriendRequests, friendRequestTables } from './people/friend-requests.ts'
import { Friendships, friendshipTables } from './people/friendships.ts'
import { Notifications, notificationTables } from './people/notifications.ts'
import { SupportContact } from './people/support-contact.ts'
import { History } from './search/history.ts'
import { StickerPack } from './stickers/sticker-pack.ts'

/**
 * Joined by semicolons, so that the entries form one script. Nothing ties this list to
 * `openMessenger`: a new part with tables has to be added in both places.
 */
export const messengerTables = [
  capabilityTables,
  friendshipTables,
  friendRequestTables,
  notificationTables,
  conversationTables,
  messageTables,
  attachmentTables,
  messagePinTables,
  commentTables,
].join(';')

interface MessengerDependencies extends RecordDependencies {
  accounts: Accounts
  avatars: Avatars
  changes: ChangeLog
  dataFolder: string
  stickerFolder: string
}

/**
 * Derived from what `openMessenger` returns, so a part added there is in the type at once.
 */
export type Messenger = ReturnType<typeof openMessenger>

export function openMessenger(dependencies: MessengerDependencies) {
  const conversations = new Conversations(dependencies)
  // Needs the conversations, which is why they are constructed before it.
  const notifications = new Notifications({ ...dependencies, conversations })
  const attachments = new Attachments(dependencies)
  // A copy made at this point. Friendships and messages are constructed from it and so can't be in
  // it; parts that need them, such as the support contact, are given them by name.
  const shared = { ...dependencies, notifications, conversations, attachments }
  const friendships = new Friendships(shared)
  const messages = new Messages(shared)
  return {
    notifications,
    conversations,
    attachments,
    friendships,
    messages,
    capabilities: new Capabilities(shared),
    friendRequests: new FriendRequests({ ...shared, friendships }),
    supportContact: new SupportContact({ ...shared, friendships, messages }),
    groups: new Groups(shared),
    preferences: new Preferences(shared),
    readMarks: new ReadMarks(shared),
    messagePins: new MessagePins(shared),
    comments: new Comments(shared),
    history: new History(shared),
    previews: new Previews(shared),
    stickerPack: new StickerPack(dependencies.stickerFolder),
  }
}

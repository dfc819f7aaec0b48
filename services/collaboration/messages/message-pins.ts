/*
 * Keeps who pinned a message and protects that state with a revision. A change passes through set,
 * which compares the caller's revision with the stored one, writes the next and tells the members.
 * A message without a row counts as unpinned at revision 0.
 */
import { HttpRefusal } from '../../http/http-refusal.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import type { Conversations, Member } from '../conversations/conversations.ts'
import { revisionConflict } from '../conversations/preferences.ts'
import type { Message } from './messages.ts'

interface Pin {
  /** Null once it has been taken off; the revision goes on. */
  pinnedBy: number | null
  revision: number
}

export const messagePinTables = `
  CREATE TABLE message_pins (
    message_id TEXT PRIMARY KEY REFERENCES messages, pinned_by INTEGER REFERENCES accounts, revision INTEGER NOT NULL)`

interface MessagePinsDependencies extends RecordDependencies {
  conversations: Conversations
}

/** Any member may pin a message for all to see. Who pinned it, or the group's owner, may take the pin off. */
export class MessagePins {
  constructor(private readonly dependencies: MessagePinsDependencies) {}

  set(member: Member, message: Message, pinned: boolean, expectedRevision: number): void {
    const { database, conversations } = this.dependencies
    const present = this.stateOf(member, message)
    // Comes before the test for no change, so an outdated revision is refused even if the wanted
    // state already holds.
    if (present.revision !== expectedRevision) throw revisionConflict()
    if (present.pinned === pinned) return
    if (!pinned && !present.can_unpin) throw new HttpRefusal(403, 'PIN_NOT_OWN', '只有 Pin 的人或群主可以取消。')
    const sql = 'INSERT OR REPLACE INTO message_pins VALUES (?, ?, ?)'
    // Taking a pin off keeps the row, with a null account. Pin, unpin and pin again give revisions
    // 1, 2 and 3; deleting the row would restart at 0 and let an old revision match again.
    database.run(sql, message.id, pinned ? member.accountId : null, present.revision + 1)
    conversations.tellAll(member.conversation, 'updated')
  }

  stateOf({ accountId, role }: Member, message: Message) {
    const { pinnedBy, revision } = this.of(message)
    const pinned = pinnedBy !== null
    // Depends on who asks, so two members can get different answers for the same pin.
    return { pinned, revision, can_unpin: pinned && (pinnedBy === accountId || role === 'owner') }
  }

  of({ id }: Message): Pin {
    const sql = 'SELECT pinned_by AS pinnedBy, revision FROM message_pins WHERE message_id = ?'
    return this.dependencies.database.find(sql, id) ?? { pinnedBy: null, revision: 0 }
  }
}

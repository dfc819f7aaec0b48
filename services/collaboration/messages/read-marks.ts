import type { RecordDependencies } from '../../store/record-dependencies.ts'
import type { Conversations, Member } from '../conversations/conversations.ts'

const countUnread = `
  SELECT count(*) FROM members JOIN messages USING (conversation_id)
  WHERE sequence > last_read AND sender_id != account_id AND recalled_at IS NULL`

interface ReadMarksDependencies extends RecordDependencies {
  conversations: Conversations
}

/** How far each member has read. Unread are the later messages of others that weren't recalled. */
export class ReadMarks {
  constructor(private readonly dependencies: ReadMarksDependencies) {}

  /** A mark never moves back, whichever request arrives last. */
  advance(member: Member, sequence: number): void {
    const sql = 'UPDATE members SET last_read = ?1 WHERE id = ?2 AND last_read < ?1'
    if (this.dependencies.database.run(sql, sequence, member.id)) this.dependencies.conversations.tell(member, 'read')
  }

  of({ id }: Member) {
    const { database } = this.dependencies
    return {
      last_read_sequence: database.figure('SELECT last_read FROM members WHERE id = ?', id),
      unread_count: database.figure(`${countUnread} AND members.id = ?`, id),
    }
  }

  total(accountId: number): number {
    return this.dependencies.database.figure(`${countUnread} AND account_id = ?`, accountId)
  }
}

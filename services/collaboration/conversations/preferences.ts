/*
 * Reads and writes the pinned, muted and remark columns of a member's row. A write succeeds only
 * if the caller knows the current revision of that one field, so a stale screen can't overwrite a
 * newer choice.
 */
import { HttpRefusal } from '../../http/http-refusal.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import type { Conversations, Member } from './conversations.ts'

type PreferenceChange = { field: 'pinned' | 'muted'; value: boolean } | { field: 'remark'; value: string }

interface PreferenceRow {
  pinned: number
  pinnedRevision: number
  muted: number
  mutedRevision: number
  remark: string
  remarkRevision: number
}

interface PreferencesDependencies extends RecordDependencies {
  conversations: Conversations
}

/** What a member has chosen for a conversation, which nobody else sees. Each choice has its own revision. */
export class Preferences {
  constructor(private readonly dependencies: PreferencesDependencies) {}

  of({ id }: Member) {
    const row = this.dependencies.database.find<PreferenceRow>(
      `SELECT pinned, pinned_revision AS pinnedRevision, muted, muted_revision AS mutedRevision,
         remark, remark_revision AS remarkRevision FROM members WHERE id = ?`,
      id,
    )
    if (!row) throw new Error(`There is no member ${id}`)
    return { ...row, pinned: row.pinned === 1, muted: row.muted === 1 }
  }

  set(member: Member, { field, value }: PreferenceChange, expectedRevision: number): void {
    // The revision check and the write are one statement. At revision 0, a call that expects 0
    // stores revision 1; repeating it matches no row and ends in the 409. The field name goes into
    // the SQL text because a column can't be a bound parameter, so it must stay one of the three
    // literals.
    const isChanged = this.dependencies.database.run(
      `UPDATE members SET ${field} = ?, ${field}_revision = ${field}_revision + 1 WHERE id = ? AND ${field}_revision = ?`,
      typeof value === 'string' ? value : Number(value),
      member.id,
      expectedRevision,
    )
    if (!isChanged) throw revisionConflict()
    this.dependencies.conversations.tell(member, 'preference')
  }
}

export function revisionConflict(): HttpRefusal {
  return new HttpRefusal(409, 'REVISION_CONFLICT', '状态已在别处更新，请刷新后重试。')
}

import type { RecordDependencies } from '../../store/record-dependencies.ts'
import type { Member } from '../conversations/conversations.ts'
import type { FileCategory } from '../files/file-kinds.ts'
import type { Page, Pager } from '../paging.ts'

export interface HistoryFilter {
  text: string
  senderId?: number
  /** From this time on, and up to but not including that one. */
  after?: number
  before?: number
}

export interface Hit {
  messageId: string
  sequence: number
  /** Null where the hit is the message as a whole. */
  partIndex: number | null
}

const filtered = `
  messages.conversation_id = ?1 AND recalled_at IS NULL AND (?3 IS NULL OR messages.sender_id = ?3)
  AND sent_at >= ?4 AND sent_at < ?5`

const messageConditions = {
  any: 'TRUE',
  link: "(text LIKE '%http://%' OR text LIKE '%https://%')",
  pinned: 'id IN (SELECT message_id FROM message_pins WHERE pinned_by IS NOT NULL)',
}

/** Searches a conversation, the newest first. It looks for any run of characters, since Chinese marks no words. */
export class History {
  constructor(private readonly dependencies: RecordDependencies) {}

  messages(reader: Member, kind: keyof typeof messageConditions, filter: HistoryFilter, pager: Pager): Page<Hit> {
    const hits = this.dependencies.database.all<Hit>(
      `SELECT id AS messageId, sequence, NULL AS partIndex FROM messages
       WHERE ${filtered} AND instr(lower(text), lower(?2)) AND ${messageConditions[kind]} AND sequence < ?6
       ORDER BY sequence DESC LIMIT ?7`,
      ...valuesOf(reader, filter),
      pager.below,
      pager.limit,
    )
    return pager.cut(hits, ({ sequence }) => [sequence])
  }

  files(reader: Member, categories: FileCategory[], filter: HistoryFilter, pager: Pager): Page<Hit> {
    const hits = this.dependencies.database.all<Hit>(
      // CROSS JOIN makes the query begin with the files, which are few among the messages.
      `SELECT message_id AS messageId, sequence, part_index AS partIndex
       FROM attachments CROSS JOIN messages ON messages.id = message_id
       WHERE attachments.conversation_id = ?1 AND ${filtered} AND instr(lower(name), lower(?2))
         AND category IN (SELECT value FROM json_each(?6)) AND (sequence, part_index) < (?7, ?8)
       ORDER BY sequence DESC, part_index DESC LIMIT ?9`,
      ...valuesOf(reader, filter),
      JSON.stringify(categories),
      pager.below,
      pager.after[1] ?? 0,
      pager.limit,
    )
    return pager.cut(hits, ({ sequence, partIndex }) => [sequence, partIndex ?? 0])
  }

  hasMessageWith({ conversation }: Member, text: string): boolean {
    const sql = `
      SELECT 1 FROM messages WHERE conversation_id = ? AND recalled_at IS NULL AND instr(lower(text), lower(?)) LIMIT 1`
    return this.dependencies.database.find(sql, conversation.id, text) !== undefined
  }

  /** Everybody who has written here, former members too. */
  authorIds({ conversation }: Member): number[] {
    const sql = 'SELECT DISTINCT sender_id AS id FROM messages WHERE conversation_id = ?'
    return this.dependencies.database.all<{ id: number }>(sql, conversation.id).map(({ id }) => id)
  }
}

function valuesOf({ conversation }: Member, { text, senderId, after, before }: HistoryFilter) {
  return [conversation.id, text, senderId ?? null, after ?? 0, before ?? Number.MAX_SAFE_INTEGER]
}

import type { InputPart } from '../../common/runtime/index.ts'
import type { Entry } from '../model/conversation.ts'
import type { Database } from './database.ts'
import type { SecretAnswers } from './secret-answers.ts'
import type { TurnKey } from './turns.ts'

export interface Mail {
  id: number
  /** The user's message that this is. Null for a word from another agent. */
  itemId: string | null
  input: InputPart[]
}

/** What the model is shown of a thread, and the messages that wait to join it before the next request. */
export class Conversations {
  constructor(
    private readonly database: Database,
    private readonly secrets: SecretAnswers,
  ) {}

  /** From the last compaction on. Older entries stay, for a copy that ends at an earlier turn. */
  read(threadId: string): Entry[] {
    return this.database
      .all<{ entry: string }>(
        `SELECT entry FROM thread_conversation
         WHERE thread_id = :threadId AND ordinal > coalesce(
           (SELECT max(ordinal) FROM thread_conversation WHERE thread_id = :threadId AND type = 'restart'), 0)
         ORDER BY ordinal`,
        { threadId },
      )
      .map(row => this.secrets.entryFromText(row.entry))
  }

  append({ threadId, turnId }: TurnKey, entries: Entry[]): void {
    this.database.transaction(() => {
      for (const entry of entries) {
        this.database.run(
          `INSERT INTO thread_conversation
           SELECT :threadId, coalesce(max(ordinal), 0) + 1, :turnId, :type, :entry
           FROM thread_conversation WHERE thread_id = :threadId`,
          { threadId, turnId, type: entry.type, entry: this.secrets.entryToText(entry) },
        )
      }
    })
  }

  post({ threadId, turnId }: TurnKey, input: InputPart[], itemId: string | null): void {
    this.database.run(
      'INSERT INTO thread_inbox (thread_id, turn_id, item_id, input) VALUES (:threadId, :turnId, :itemId, :input)',
      { threadId, turnId, itemId, input: JSON.stringify(input) },
    )
  }

  inbox(threadId: string): Mail[] {
    return this.database
      .all<Omit<Mail, 'input'> & { input: string }>(
        'SELECT id, item_id AS itemId, input FROM thread_inbox WHERE thread_id = :threadId ORDER BY id',
        { threadId },
      )
      .map(row => ({ ...row, input: JSON.parse(row.input) }))
  }

  /** In one step, so that a message is neither lost nor heard twice. */
  moveFromInbox(key: TurnKey, { id }: Mail, entry: Entry): void {
    this.database.transaction(() => {
      if (this.database.run('DELETE FROM thread_inbox WHERE id = :id', { id }) > 0) this.append(key, [entry])
    })
  }
}

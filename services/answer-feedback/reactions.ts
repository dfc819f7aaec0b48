/*
 * Stores one reaction for each answer, under a request id hashed from the account and the answer's
 * identity, so the table needs no account column. `set` reads through `of` and writes only if the
 * caller names the current revision.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { type Answer, requestIdOf } from './answers.ts'

interface Reaction {
  state: 'dislike' | 'none'
  revision: number
  request_id: string
}

export const reactionTables = `
  CREATE TABLE answer_reactions (request_id TEXT PRIMARY KEY, state TEXT NOT NULL, revision INTEGER NOT NULL)`

export class Reactions {
  constructor(private readonly dependencies: RecordDependencies) {}

  of(accountId: number, answer: Answer): Reaction {
    const request_id = requestIdOf(accountId, answer)
    const sql = 'SELECT state, revision FROM answer_reactions WHERE request_id = ?'
    // The spread order matters: a stored row overrides the defaults. Without a row the revision is
    // 0, so a first `set` must expect 0 and stores 1.
    return { state: 'none', revision: 0, ...this.dependencies.database.find<object>(sql, request_id), request_id }
  }

  set(accountId: number, answer: Answer, state: Reaction['state'], expectedRevision: number): Reaction {
    const { request_id, revision } = this.of(accountId, answer)
    if (revision !== expectedRevision) throw new HttpRefusal(409, 'REACTION_REVISION_CONFLICT', '评价已在别处更新。')
    this.dependencies.database.run('REPLACE INTO answer_reactions VALUES (?, ?, ?)', request_id, state, revision + 1)
    return { state, revision: revision + 1, request_id }
  }
}

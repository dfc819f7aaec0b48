/*
 * Defines what a submission must contain and stores each one whole, as JSON in a numbered row.
 * `open` claims the pictures, inserts the row and then notes the effect. `latest` works out ticket
 * number and request id from the row again, as the JSON holds neither.
 */
import * as v from 'valibot'
import { appVersion, hexId, matching } from '../http/schemas.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { answerRecord, requestIdOf } from './answers.ts'
import type { Pictures } from './pictures.ts'

export const operationId = matching(/^[\w-]{1,160}$/)

/**
 * The description's length counts code points, so an emoji that takes two UTF-16 units counts
 * once. Spaces at its ends count too, though text of nothing but spaces is refused.
 */
export const submission = v.strictObject({
  operation_id: operationId,
  answer: answerRecord,
  description: v.pipe(
    v.string(),
    v.check(text => text.trim() !== '' && [...text].length <= 10_000, 'must have from 1 to 10,000 characters'),
  ),
  category: v.picklist(['unspecified', 'inaccurate', 'unhelpful', 'format', 'tool', 'other']),
  attachment_ids: v.pipe(v.array(hexId), v.maxLength(6)),
  snapshot: v.nullable(v.strictObject({ question: v.string(), answer: v.string(), truncated: v.boolean() })),
  client_version: appVersion,
})

type Submission = v.InferOutput<typeof submission>

export type Ticket = Submission & { ticket_no: string; request_id: string }

/**
 * `AUTOINCREMENT` keeps the number of a deleted ticket from being given out again.
 */
export const ticketTables = `
  CREATE TABLE feedback_tickets (
    number INTEGER PRIMARY KEY AUTOINCREMENT, account_id INTEGER NOT NULL REFERENCES accounts, submission TEXT NOT NULL)`

/**
 * Pads to six digits, so 42 becomes `AF-000042`; a longer number such as 1234567 is not cut.
 */
const ticketNoOf = (number: number) => `AF-${String(number).padStart(6, '0')}`

export class Tickets {
  constructor(private readonly dependencies: RecordDependencies & { pictures: Pictures }) {}

  /** Returns its number. */
  open(accountId: number, submitted: Submission): string {
    const { database, pictures, noteEffect } = this.dependencies
    // Comes first because it throws if a picture is not available, and then there is neither
    // ticket nor effect.
    pictures.keepForGood(accountId, submitted.attachment_ids)
    const sql = 'INSERT INTO feedback_tickets VALUES (NULL, ?, ?)'
    const ticketNo = ticketNoOf(database.insert(sql, accountId, JSON.stringify(submitted)))
    noteEffect({ name: 'feedback-ticket.created', accountId, detail: ticketNo })
    return ticketNo
  }

  /** The newest first. */
  latest(): Ticket[] {
    const sql = 'SELECT number, account_id, submission FROM feedback_tickets ORDER BY number DESC LIMIT 50'
    return this.dependencies.database.all<{ number: number; account_id: number; submission: string }>(sql).map(row => {
      const submitted: Submission = JSON.parse(row.submission)
      return {
        ...submitted,
        ticket_no: ticketNoOf(row.number),
        request_id: requestIdOf(row.account_id, submitted.answer),
      }
    })
  }
}

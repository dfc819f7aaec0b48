/*
 * Joins the table definitions of answer feedback into one SQL text and builds its four record
 * classes over the same dependencies. Tickets get the very `Pictures` instance that is returned,
 * because opening a ticket claims uploaded pictures through it.
 */
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { Pictures, pictureTables } from './pictures.ts'
import { Reactions, reactionTables } from './reactions.ts'
import { Receipts, receiptTables } from './receipts.ts'
import { Tickets, ticketTables } from './tickets.ts'

export const answerFeedbackTables = [reactionTables, pictureTables, ticketTables, receiptTables].join(';')

export type AnswerFeedback = ReturnType<typeof openAnswerFeedback>

export function openAnswerFeedback(dependencies: RecordDependencies & { dataFolder: string }) {
  const pictures = new Pictures(dependencies)
  return {
    pictures,
    reactions: new Reactions(dependencies),
    tickets: new Tickets({ ...dependencies, pictures }),
    receipts: new Receipts(dependencies),
  }
}

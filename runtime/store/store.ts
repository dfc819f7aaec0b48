/*
 * Opens the database of a home and builds on it the objects that read and write its tables. They
 * are all given the same database, so what one of them calls on another can take part in a
 * transaction that is already open, as when a turn changes and its thread notes it.
 */
import type { Clock } from '../../lib/pure/clock.ts'
import { ControlReceipts } from './control-receipts.ts'
import { Conversations } from './conversations.ts'
import { Copies } from './copies.ts'
import { Database } from './database.ts'
import { Items } from './items.ts'
import { ownerOf } from './owner.ts'
import { Projects } from './projects.ts'
import { Rollouts } from './rollouts.ts'
import { SecretAnswers } from './secret-answers.ts'
import { Threads } from './threads.ts'
import { Turns } from './turns.ts'

export type Store = Awaited<ReturnType<typeof openStore>>

/** `originator` is the client's name: the desktop recognises its own unused threads by it. */
export async function openStore(home: string, originator: string, clock: Clock) {
  const database = await Database.open(home)
  const owner = ownerOf(process.pid)
  // The order follows the constructors: threads and items need the rollouts, and the turns need
  // all three.
  const rollouts = new Rollouts(database, home)
  const threads = new Threads(database, rollouts, clock, originator)
  const secrets = SecretAnswers.open(home)
  const items = new Items(database, rollouts, secrets)
  return {
    database,
    rollouts,
    threads,
    items,
    turns: new Turns({ database, rollouts, threads, items, clock, owner }),
    conversations: new Conversations(database, secrets),
    copies: new Copies(database),
    projects: new Projects(database, clock),
    controlReceipts: new ControlReceipts(database, owner),
  }
}

/*
 * Keeps the turns of the threads, with their status and the process that works on them. Beginning,
 * reopening, ending and abandoning all run through change, which in one transaction writes the
 * row, reads it back, lets the thread note the activity and appends the record to the rollout.
 * Reading goes through select and turnOf. A turn whose process died still says inProgress, so
 * abandonOrphans has to run before anybody relies on that status.
 */
import type { Page, RuntimeTurn, TurnError, TurnStatus } from '../../common/runtime/index.ts'
import type { Clock } from '../../lib/pure/clock.ts'
import type { Database } from './database.ts'
import type { Items } from './items.ts'
import { isAlive } from './owner.ts'
import { byOrdinal, mapPage, type PageRequest, pageOf, pageSizeOf } from './paging.ts'
import type { Rollouts } from './rollouts.ts'
import { toSeconds } from './seconds.ts'
import type { Threads, TurnSettings } from './threads.ts'

export interface TurnKey {
  threadId: string
  turnId: string
}

export interface StoredTurn extends TurnKey {
  /**
   * Counts from 1 within the thread. It gives the order of the turns and serves as the cursor of a
   * page.
   */
  ordinal: number
  settings: TurnSettings
  /**
   * Never goes down, see noteRecoveryGeneration.
   */
  recoveryGeneration: number
  record: RuntimeTurn
}

/**
 * The columns as SELECT * returns them, which is why they keep the names of the table.
 */
interface TurnRow {
  thread_id: string
  ordinal: number
  id: string
  root_turn_id: string | null
  status: TurnStatus
  owner: string
  settings: string
  error: string | null
  recovery_generation: number
  started_at_ms: number
  completed_at_ms: number | null
}

interface TurnsDependencies {
  database: Database
  rollouts: Rollouts
  threads: Threads
  items: Items
  clock: Clock
  /** This process. */
  owner: string
}

const thisTurn = 'thread_id = :threadId AND id = :turnId'

/** A running turn belongs to one process, and a thread has at most one: that is all the locking between runtimes. */
export class Turns {
  constructor(private readonly dependencies: TurnsDependencies) {}

  find({ threadId, turnId }: TurnKey): StoredTurn | undefined {
    return this.select(thisTurn, { threadId, turnId })[0]
  }

  /**
   * For callers that know the turn must exist. Where it may be missing, find returns undefined
   * instead.
   */
  read(key: TurnKey): StoredTurn {
    const turn = this.find(key)
    if (!turn) throw new Error(`The turn ${key.turnId} is no longer stored`)
    return turn
  }

  latest(threadId: string): StoredTurn | undefined {
    return this.select('thread_id = :threadId ORDER BY ordinal DESC LIMIT 1', { threadId })[0]
  }

  /**
   * Also returns a turn whose owner has died, until abandonOrphans has dealt with it.
   */
  running(threadId: string): StoredTurn | undefined {
    return this.select(`thread_id = :threadId AND status = 'inProgress'`, { threadId })[0]
  }

  all(threadId: string): StoredTurn[] {
    return this.select('thread_id = :threadId ORDER BY ordinal', { threadId })
  }

  list(threadId: string, request: PageRequest): Page<RuntimeTurn> {
    // Newest first unless the request says otherwise. As the cursor is an ordinal and not an
    // offset, a turn that begins between two pages shifts nothing.
    const { sql, values } = byOrdinal(request, 'desc')
    const turns = this.select(`thread_id = :threadId AND ${sql}`, { threadId, ...values })
    return mapPage(
      pageOf(turns, pageSizeOf(request), turn => turn.ordinal),
      turn => turn.record,
    )
  }

  begin(key: TurnKey, settings: TurnSettings, rootTurnId: string | null): StoredTurn {
    const { owner, clock } = this.dependencies
    // The ordinal is worked out inside the INSERT, so no other writer can take it in between. max
    // over no rows is NULL, which makes the first turn 1; after turns 1 to 3 the next is 4.
    return this.change(
      key,
      `INSERT INTO thread_turns (thread_id, ordinal, id, root_turn_id, status, owner, settings, started_at_ms)
       SELECT :threadId, coalesce(max(ordinal), 0) + 1, :turnId, :rootTurnId, 'inProgress', :owner, :settings, :now
       FROM thread_turns WHERE thread_id = :threadId`,
      { rootTurnId, owner, settings: JSON.stringify(settings), now: clock.now() },
    )
  }

  /**
   * Makes this process the owner and clears the error and the end. The start stays, so the
   * duration in the end counts from when the turn first began.
   */
  reopen(key: TurnKey): StoredTurn {
    return this.change(
      key,
      `UPDATE thread_turns SET status = 'inProgress', owner = :owner, error = NULL, completed_at_ms = NULL
       WHERE ${thisTurn}`,
      { owner: this.dependencies.owner },
    )
  }

  /**
   * Overwrites status, error and end time whatever they were before. A null error stays NULL and
   * does not become the text "null".
   */
  end(key: TurnKey, status: TurnStatus, error: TurnError | null): StoredTurn {
    return this.change(
      key,
      `UPDATE thread_turns SET status = :status, error = :error, completed_at_ms = :now WHERE ${thisTurn}`,
      { status, error: error && JSON.stringify(error), now: this.dependencies.clock.now() },
    )
  }

  /**
   * For a turn whose process ends. It gets no end time: a client that has seen one drops whatever the turn streams
   * after it is recovered.
   */
  abandon(key: TurnKey): StoredTurn {
    // The open items and the turn change in one transaction, so nobody reads an interrupted turn
    // whose items still look open.
    return this.dependencies.database.transaction(() => {
      this.dependencies.items.interruptOpen(key)
      return this.change(key, `UPDATE thread_turns SET status = 'interrupted' WHERE ${thisTurn}`, {})
    })
  }

  /**
   * Whoever looks at threads does this first, so that "inProgress" always means that somebody works on it. A turn whose
   * thread went with a damaged catalogue is left as it is: nobody can look at it.
   */
  abandonOrphans(): void {
    const { database, owner } = this.dependencies
    // Whether a process lives cannot be asked in SQL, so the rows are filtered here. The rows hold
    // just the three columns selected, not a full TurnRow.
    const orphans = () =>
      database
        .all<TurnRow>(
          `SELECT thread_id, id, owner FROM thread_turns
           WHERE status = 'inProgress' AND thread_id IN (SELECT id FROM threads)`,
        )
        .filter(row => row.owner !== owner && !isAlive(row.owner))
    // The usual case ends here, without opening a transaction.
    if (orphans().length === 0) return
    // Looked up again under the lock: another process may have recovered the turn meanwhile.
    database.transaction(() => {
      for (const row of orphans()) this.abandon({ threadId: row.thread_id, turnId: row.id })
    })
  }

  /**
   * Keeps the higher number: with 3 stored, noting 2 leaves 3. It bypasses change, so it neither
   * moves the thread in the list nor adds to the rollout, and an unknown turn is passed over
   * silently.
   */
  noteRecoveryGeneration({ threadId, turnId }: TurnKey, generation: number): void {
    this.dependencies.database.run(
      `UPDATE thread_turns SET recovery_generation = max(recovery_generation, :generation) WHERE ${thisTurn}`,
      { threadId, turnId, generation },
    )
  }

  /**
   * The statement must concern the turn of the key, because that is the one read back and
   * recorded.
   */
  private change({ threadId, turnId }: TurnKey, sql: string, values: Record<string, string | number | null>) {
    const { database, rollouts, threads } = this.dependencies
    return database.transaction(() => {
      database.run(sql, { threadId, turnId, ...values })
      // An UPDATE that matched no row is noticed here, since read throws, and then nothing is
      // noted or appended.
      const turn = this.read({ threadId, turnId })
      threads.noteActivity(threadId)
      // Comes last, so that nothing is appended when a statement before it throws. The record is
      // the turn as it stands after the change, with its items left empty.
      rollouts.append(threadId, [{ type: 'turn', payload: turn.record }])
      return turn
    })
  }

  /**
   * The condition becomes part of the SQL and may also carry ORDER BY and LIMIT. Ids and other
   * values belong in the parameters.
   */
  private select(condition: string, values: Record<string, string | number>): StoredTurn[] {
    return this.dependencies.database.all<TurnRow>(`SELECT * FROM thread_turns WHERE ${condition}`, values).map(turnOf)
  }
}

/**
 * The duration comes from the milliseconds, not from the rounded seconds: a turn from 1500 to 2400
 * starts at 1, ends at 2 and took 900. It is held at zero or above in case the clock was set back.
 */
function turnOf(row: TurnRow): StoredTurn {
  const { started_at_ms: startMs, completed_at_ms: endMs } = row
  return {
    threadId: row.thread_id,
    turnId: row.id,
    ordinal: row.ordinal,
    settings: JSON.parse(row.settings),
    recoveryGeneration: row.recovery_generation,
    record: {
      id: row.id,
      status: row.status,
      startedAt: toSeconds(startMs),
      completedAt: endMs === null ? null : toSeconds(endMs),
      durationMs: endMs === null ? null : Math.max(0, endMs - startMs),
      rootTurnId: row.root_turn_id,
      items: [],
      error: row.error === null ? null : JSON.parse(row.error),
    },
  }
}

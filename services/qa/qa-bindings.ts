/*
 * Joins desktops to a test run and follows them until they have let go of it. A ticket issued for
 * an open run is exchanged for a binding, two tokens and a session; after that the panel token
 * gives access to the run, and the cleanup token to the binding and its revocation. Revoking moves
 * the run to `closing`, and it closes once none of its bindings is still running. Tickets and both
 * tokens are stored as hashes, so their plain values appear only in the reply that hands them out.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import { hexId, matching } from '../http/schemas.ts'
import { minuteMs } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newHexId, newSecret, sha256 } from '../store/tokens.ts'
import type { QaRun, QaRuns } from './qa-runs.ts'

export const pairingSchema = v.strictObject({
  client: v.picklist(['windows', 'mac']),
  installation_id: hexId,
  challenge: matching(/^[0-9a-f]{64}$/),
})

type Pairing = v.InferOutput<typeof pairingSchema>

interface Binding {
  id: string
  runId: string
  /**
   * 0 or 1, as SQLite stores it. It becomes 1 when the desktop reports that it has stopped.
   */
  stopped: number
}

const ticketLifetimeMs = 10 * minuteMs

export const qaBindingTables = `
  CREATE TABLE qa_tickets (ticket_hash TEXT PRIMARY KEY, run_id TEXT NOT NULL REFERENCES qa_runs, expires_at INTEGER NOT NULL);
  CREATE TABLE qa_bindings (
    id TEXT PRIMARY KEY, run_id TEXT NOT NULL REFERENCES qa_runs, installation_id TEXT NOT NULL,
    panel_hash TEXT NOT NULL, cleanup_hash TEXT NOT NULL, stopped INTEGER NOT NULL, UNIQUE (run_id, installation_id))`

interface QaBindingsDependencies extends RecordDependencies {
  qaRuns: QaRuns
  sessions: Sessions
}

/** Which installations have joined a run. A ticket serves once, and only the installation that it was made for. */
export class QaBindings {
  constructor(private readonly dependencies: QaBindingsDependencies) {}

  /** The text that the tester pastes into the desktop. */
  issueHandOverCode(runId: string, pairing: Pairing): string {
    const { database, qaRuns, now } = this.dependencies
    requireOpen(qaRuns.read(runId))
    const ticket = newSecret()
    database.run(
      'INSERT INTO qa_tickets VALUES (?, ?, ?)',
      ticketHash(ticket, pairing),
      runId,
      now() + ticketLifetimeMs,
    )
    return JSON.stringify({ ticket })
  }

  exchange(ticket: string, pairing: Pairing) {
    const { database, qaRuns, sessions, now } = this.dependencies
    // Finding and deleting in one statement is what makes a ticket serve once: a second exchange
    // matches no row. An expired ticket doesn't match either.
    const sql = 'DELETE FROM qa_tickets WHERE ticket_hash = ? AND expires_at > ? RETURNING run_id AS runId'
    const [used] = database.all<{ runId: string }>(sql, ticketHash(ticket, pairing), now())
    if (!used) throw new HttpRefusal(400, 'QA_TICKET_INVALID', 'The ticket is used, expired or for another desktop')
    // The run may have been revoked since the ticket was issued, so its stage is checked again.
    const run = requireOpen(qaRuns.read(used.runId))
    const panel_token = newSecret()
    const cleanup_token = newSecret()
    // An installation that joins the same run again keeps its row and its id, since the update
    // sets only the hashes. Its earlier tokens stop working, and RETURNING gives the stored id,
    // not the new one.
    const [binding] = database.all<{ id: string }>(
      `INSERT INTO qa_bindings VALUES (?, ?, ?, ?, ?, 0) ON CONFLICT DO UPDATE
       SET panel_hash = excluded.panel_hash, cleanup_hash = excluded.cleanup_hash RETURNING id`,
      ...[newHexId(), run.id, pairing.installation_id, sha256(panel_token), sha256(cleanup_token)],
    )
    // The tester's account once one is registered with the run's phone, the guest's until then.
    const access_token = sessions.open(qaRuns.findTesterId(run) ?? run.guestId)
    return { binding_id: binding?.id, run: qaRuns.record(run), panel_token, cleanup_token, access_token }
  }

  requirePanel(runId: string, token: string): QaRun {
    return this.dependencies.qaRuns.read(this.require('run_id = ? AND panel_hash = ?', runId, token).runId)
  }

  requireCleanup(bindingId: string, token: string): Binding {
    return this.require('id = ? AND cleanup_hash = ?', bindingId, token)
  }

  revoke(runId: string): void {
    this.dependencies.qaRuns.revoke(runId)
    // A run that no desktop has joined has nothing to wait for and closes right here.
    this.closeWhenStopped(runId)
  }

  revocation({ runId, stopped }: Binding) {
    const { qaRuns } = this.dependencies
    const run = qaRuns.read(runId)
    return {
      revoked: run.stage !== 'open',
      generation: run.generation,
      frozen: run.stage === 'closing' && !stopped,
      destroyed: run.stage === 'destroyed',
      cleanup_job_id: run.cleanupJobId,
      account_ids: qaRuns.record(run).accounts.map(({ user_id }) => user_id),
    }
  }

  noteStopped({ id, runId }: Binding): void {
    this.dependencies.database.run('UPDATE qa_bindings SET stopped = 1 WHERE id = ?', id)
    this.closeWhenStopped(runId)
  }

  private closeWhenStopped(runId: string): void {
    const { database, qaRuns } = this.dependencies
    // With two desktops the first report leaves 1 and the run stays as it is; the second leaves 0
    // and closes it. `close` acts only on a `closing` run, so a late report leaves a destroyed one
    // destroyed.
    const running = database.figure('SELECT count(*) FROM qa_bindings WHERE run_id = ? AND NOT stopped', runId)
    if (running === 0) qaRuns.close(runId)
  }

  /**
   * `condition` becomes part of the SQL, so it must be fixed text from this class, with
   * placeholders for the id and the token's hash in that order.
   */
  private require(condition: string, id: string, token: string): Binding {
    const sql = `SELECT id, run_id AS runId, stopped FROM qa_bindings WHERE ${condition}`
    const binding = this.dependencies.database.find<Binding>(sql, id, sha256(token))
    if (!binding) throw new HttpRefusal(403, 'QA_TOKEN_INVALID', 'The token is not that of this binding')
    return binding
  }
}

/**
 * The pairing is hashed along with the ticket, so the right ticket with another installation or
 * challenge matches no row. Issue and exchange must join the same fields in the same order.
 */
function ticketHash(ticket: string, { client, installation_id, challenge }: Pairing): string {
  return sha256([ticket, client, installation_id, challenge].join('\n'))
}

function requireOpen(run: QaRun): QaRun {
  if (run.stage !== 'open') throw new HttpRefusal(409, 'QA_RUN_REVOKED', 'This run has been revoked')
  return run
}

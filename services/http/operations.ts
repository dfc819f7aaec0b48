import * as v from 'valibot'
import type { Database } from '../store/database.ts'
import { sha256 } from '../store/tokens.ts'
import type { Call, Caller } from './call.ts'
import { HttpRefusal } from './http-refusal.ts'
import type { WholeReply } from './reply.ts'
import type { ReceivedRequest } from './request.ts'

type WritingCall = Call<Caller | undefined, unknown, unknown, unknown>

interface Work {
  run(): WholeReply
  repeat(first: WholeReply): WholeReply
  conflictCode?: string
}

interface StoredOperation {
  fingerprint: string
  status: number
  headers: string
  body: Uint8Array
}

const withOperationId = v.object({ operation_id: v.string() })

export const operationTables = `
  CREATE TABLE operations (
    account_id INTEGER NOT NULL, key_hash TEXT NOT NULL, fingerprint TEXT NOT NULL,
    status INTEGER NOT NULL, headers TEXT NOT NULL, body BLOB NOT NULL,
    PRIMARY KEY (account_id, key_hash))`

/** Remembers the answer to each named operation of an account, in the same transaction as its work. */
export class Operations {
  constructor(private readonly database: Database) {}

  once(call: WritingCall, work: Work): WholeReply {
    const outcome = this.database.transaction(() => {
      try {
        return this.replayOrRun(call, work)
      } catch (error) {
        // A refusal is an answer, so what led to it stays: a wrong password has been counted.
        if (error instanceof HttpRefusal) return error
        throw error
      }
    })
    if (outcome instanceof HttpRefusal) throw outcome
    return outcome
  }

  /** For a client that has lost the answer and asks before it sends again. */
  findReply(accountId: number, key: string): WholeReply | undefined {
    const stored = this.find(accountId, key)
    return stored && replyOf(stored)
  }

  private find(accountId: number, key: string): StoredOperation | undefined {
    const sql = 'SELECT fingerprint, status, headers, body FROM operations WHERE account_id = ? AND key_hash = ?'
    return this.database.find(sql, accountId, sha256(key))
  }

  private replayOrRun({ caller, body, request }: WritingCall, work: Work): WholeReply {
    // An operation id comes first: under a new key it is still the same operation.
    const key = v.is(withOperationId, body) ? body.operation_id : request.headers['idempotency-key']
    if (!caller || typeof key !== 'string') return work.run()
    const fingerprint = fingerprintOf(key, request)
    const stored = this.find(caller.accountId, key)
    if (stored) return replay(stored, fingerprint, work)
    const reply = work.run()
    const row = [caller.accountId, sha256(key), fingerprint, reply.status, JSON.stringify(reply.headers), reply.body]
    this.database.run('INSERT INTO operations VALUES (?, ?, ?, ?, ?, ?)', ...row)
    return reply
  }
}

function replay(stored: StoredOperation, fingerprint: string, { repeat, conflictCode }: Work): WholeReply {
  if (stored.fingerprint !== fingerprint) throw keyReused(conflictCode)
  return repeat(replyOf(stored))
}

function replyOf({ status, headers, body }: StoredOperation): WholeReply {
  return { status, headers: JSON.parse(headers), body: Buffer.from(body) }
}

export function keyReused(code = 'IDEMPOTENCY_KEY_REUSED'): HttpRefusal {
  return new HttpRefusal(409, code, 'This idempotency key was already used for another request')
}

/** The key, which is stored only as a hash, salts the fingerprint: a body may hold a password. */
export function fingerprintOf(key: string, { method, path, query, headers, body }: ReceivedRequest): string {
  // A form that is sent again has a new boundary.
  const boundary = headers['content-type']?.match(/boundary="?([^";]+)/)?.[1]
  const content = boundary ? body.toString('latin1').replaceAll(boundary, '') : body
  return sha256(`${key}\n${method} ${path}?${query}\n`, content)
}

/*
 * Keeps the accounts in a database table and decides whether a password opens one. Lookups return
 * the public fields through one shared query, while the hash and the attempt counters are read
 * separately and stay inside the class. To sign someone in, call `requireUsable` first and
 * `tryPassword` second, because the latter does not look at `disabled`. An unknown id is an
 * ordinary error or `undefined`, whereas what a user can cause is thrown as a refusal with an HTTP
 * status.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import { minuteMs, timeLeftMs, wholeSeconds } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newId } from '../store/tokens.ts'
import { hashPassword, isPassword } from './passwords.ts'

export interface Account {
  id: number
  phone: string
  nickname: string
  /** The name under which other users know the account. */
  principalId: string
}

/**
 * Apart from `Account`, so that the hash does not travel along with the public fields.
 */
interface SignInRecord {
  passwordHash: string
  wrongAttempts: number
  lockedUntil: number
  disabled: number
}

const mostWrongAttempts = 5
const lockMs = 15 * minuteMs
/**
 * The alias gives a row the shape of `Account`, so that no mapping is needed.
 */
const selectAccount = 'SELECT id, phone, nickname, principal_id AS principalId FROM accounts'

/**
 * A `locked_until` of 0 means that there is no lock. `UNIQUE` on the phone still holds if a caller
 * skips `requireUnregistered`.
 */
export const accountTables = `
  CREATE TABLE accounts (
    id INTEGER PRIMARY KEY, phone TEXT NOT NULL UNIQUE, nickname TEXT NOT NULL, principal_id TEXT NOT NULL UNIQUE,
    password_hash TEXT NOT NULL, registered_at INTEGER NOT NULL, wrong_attempts INTEGER NOT NULL DEFAULT 0,
    locked_until INTEGER NOT NULL DEFAULT 0, disabled INTEGER NOT NULL DEFAULT 0)`

interface AccountsDependencies extends RecordDependencies {
  /**
   * The scrypt cost for new hashes. Each hash stores its own cost, so a change here leaves older
   * passwords valid.
   */
  passwordCost: number
}

export class Accounts {
  constructor(private readonly dependencies: AccountsDependencies) {}

  create({ phone, password, nickname }: { phone: string; password: string; nickname: string }): Account {
    this.requireUnregistered(phone)
    // The order must match the columns of the statement below, where the time of registration
    // comes last.
    const row = [phone, nickname, newId('principal'), hashPassword(password, this.dependencies.passwordCost)]
    return this.read(
      this.dependencies.database.insert(
        'INSERT INTO accounts (phone, nickname, principal_id, password_hash, registered_at) VALUES (?, ?, ?, ?, ?)',
        ...row,
        this.dependencies.now(),
      ),
    )
  }

  read(id: number): Account {
    const account = this.find(id)
    if (!account) throw new Error(`There is no account ${id}`)
    return account
  }

  find(id: number): Account | undefined {
    return this.dependencies.database.find(`${selectAccount} WHERE id = ?`, id)
  }

  /** By a part of the nickname or by the whole phone number, so that numbers can't be guessed digit by digit. */
  searchOthers(id: number, text: string, limit: number): Account[] {
    // `instr` takes the text literally, so `%` and `_` are no wildcards as they would be with
    // `LIKE`.
    const sql = `${selectAccount} WHERE id <> ? AND NOT disabled AND (phone = ? OR instr(nickname, ?)) LIMIT ?`
    return this.dependencies.database.all(sql, id, text, text, limit)
  }

  findByPhone(phone: string): Account | undefined {
    return this.dependencies.database.find(`${selectAccount} WHERE phone = ?`, phone)
  }

  findByPrincipal(principalId: string): Account | undefined {
    return this.dependencies.database.find(`${selectAccount} WHERE principal_id = ?`, principalId)
  }

  registeredAt(id: number): number {
    return this.dependencies.database.figure('SELECT registered_at FROM accounts WHERE id = ?', id)
  }

  requireUnregistered(phone: string): void {
    if (this.findByPhone(phone)) throw new HttpRefusal(409, 'ACCOUNT_ALREADY_REGISTERED', '该手机号已注册')
  }

  /** The account of a phone number, if it may be used. */
  requireUsable(phone: string): Account {
    const account = this.findByPhone(phone)
    if (!account) throw new HttpRefusal(404, 'ACCOUNT_NOT_REGISTERED', '该手机号尚未注册')
    if (this.isDisabled(account.id)) throw new HttpRefusal(403, 'ACCOUNT_DISABLED', '账号已停用，请联系支持')
    return account
  }

  /** Refuses a wrong password and counts it; the fifth in a row locks the account for a while. */
  tryPassword(id: number, password: string): void {
    const { passwordHash, wrongAttempts, lockedUntil } = this.signInRecord(id)
    const now = this.dependencies.now()
    // Passing `lockMs` as the longest possible wait keeps a clock that was set back from
    // prolonging the lock. While it lasts, even the right password is refused, and tries are not
    // counted.
    const lockLeftMs = timeLeftMs(lockedUntil, lockMs, now)
    if (lockLeftMs > 0) throw locked(lockLeftMs)
    if (isPassword(password, passwordHash)) {
      this.noteAttempts(id, 0)
      return
    }
    // With no wrong attempt stored this gives 5 - 0 - 1 = 4. With four stored it gives 0, and this
    // attempt locks the account.
    const remaining = mostWrongAttempts - wrongAttempts - 1
    if (remaining === 0) {
      // The count restarts together with the lock, so that there are five fresh attempts once it
      // has run out.
      this.noteAttempts(id, 0, now + lockMs)
      throw locked(lockMs)
    }
    this.noteAttempts(id, wrongAttempts + 1)
    throw new HttpRefusal(400, 'PASSWORD_INCORRECT', '手机号或密码错误', { detail: { remaining_attempts: remaining } })
  }

  /**
   * Neither counts the attempt nor heeds a lock, unlike `tryPassword`.
   */
  hasPassword(id: number, password: string): boolean {
    return isPassword(password, this.signInRecord(id).passwordHash)
  }

  /** Also lifts a lock: it guarded the old password. */
  setPassword(id: number, password: string): void {
    const hash = hashPassword(password, this.dependencies.passwordCost)
    this.dependencies.database.run('UPDATE accounts SET password_hash = ? WHERE id = ?', hash, id)
    this.noteAttempts(id, 0)
  }

  rename(id: number, nickname: string): void {
    this.dependencies.database.run('UPDATE accounts SET nickname = ? WHERE id = ?', nickname, id)
  }

  setDisabled(id: number, disabled: boolean): void {
    this.dependencies.database.run('UPDATE accounts SET disabled = ? WHERE id = ?', Number(disabled), id)
  }

  isDisabled(id: number): boolean {
    return this.signInRecord(id).disabled === 1
  }

  private signInRecord(id: number): SignInRecord {
    const record = this.dependencies.database.find<SignInRecord>(
      `SELECT password_hash AS passwordHash, wrong_attempts AS wrongAttempts, locked_until AS lockedUntil, disabled
       FROM accounts WHERE id = ?`,
      id,
    )
    if (!record) throw new Error(`There is no account ${id}`)
    return record
  }

  /**
   * Writes both columns each time: leaving out `lockedUntil` clears the lock. That is how a
   * correct or a new password lifts it.
   */
  private noteAttempts(id: number, count: number, lockedUntil = 0): void {
    const sql = 'UPDATE accounts SET wrong_attempts = ?, locked_until = ? WHERE id = ?'
    this.dependencies.database.run(sql, count, lockedUntil, id)
  }
}

function locked(remainingMs: number): HttpRefusal {
  // A fresh lock gives 900 seconds.
  const detail = { retry_after_seconds: wholeSeconds(remainingMs) }
  return new HttpRefusal(423, 'ACCOUNT_LOCKED', '密码错误次数过多，账号已锁定', { detail })
}

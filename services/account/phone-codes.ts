/*
 * Issues codes by text message and checks them when they come back. The table holds one row per
 * phone number and purpose: `send` replaces it, a wrong guess raises its counter, and a correct
 * one deletes it. Only a hash is stored, so the code itself leaves through the text message alone.
 */
import { randomInt } from 'node:crypto'
import { HttpRefusal } from '../http/http-refusal.ts'
import { minuteMs, timeLeftMs, wholeSeconds } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { sha256 } from '../store/tokens.ts'

type CodePurpose = 'registration' | 'recovery'

export interface TextMessage {
  phone: string
  purpose: CodePurpose
  code: string
  sentAt: number
}

interface StoredCode {
  codeHash: string
  sentAt: number
  wrongAttempts: number
}

const cooldownMs = minuteMs
export const codeLifetimeMs = 5 * minuteMs
const mostWrongAttempts = 5
/**
 * Statements that append this must bind the phone and the purpose last, in this order.
 */
const thisCode = 'WHERE phone = ? AND purpose = ?'

export const phoneCodeTables = `
  CREATE TABLE phone_codes (
    phone TEXT NOT NULL, purpose TEXT NOT NULL, code_hash TEXT NOT NULL,
    sent_at INTEGER NOT NULL, wrong_attempts INTEGER NOT NULL, PRIMARY KEY (phone, purpose))`

interface PhoneCodesDependencies extends RecordDependencies {
  sendTextMessage: (message: TextMessage) => void
}

/** The six-digit codes that prove a phone number. Each is good for one purpose, and once. */
export class PhoneCodes {
  constructor(private readonly dependencies: PhoneCodesDependencies) {}

  send(phone: string, purpose: CodePurpose): void {
    const sentAt = this.dependencies.now()
    const previous = this.find(phone, purpose)
    // A code sent 10 seconds ago leaves a wait of 50 seconds.
    const waitMs = previous ? timeLeftMs(previous.sentAt + cooldownMs, cooldownMs, sentAt) : 0
    if (waitMs > 0) {
      const headers = { 'retry-after': String(wholeSeconds(waitMs)) }
      throw new HttpRefusal(429, 'RATE_LIMITED', '验证码发送过于频繁，请稍后再试', { headers })
    }
    // The upper bound is excluded, so the number has at most six digits; 42 becomes `000042`.
    const code = String(randomInt(1_000_000)).padStart(6, '0')
    // Replacing the row makes the earlier code worthless and sets the wrong attempts back to 0.
    const sql = 'INSERT OR REPLACE INTO phone_codes VALUES (?, ?, ?, ?, 0)'
    this.dependencies.database.run(sql, phone, purpose, sha256(phone, code), sentAt)
    this.dependencies.noteEffect({ name: 'text-message.sent', detail: { phone, purpose } })
    this.dependencies.sendTextMessage({ phone, purpose, code, sentAt })
  }

  /** Uses the code up, or refuses it. */
  redeem(phone: string, purpose: CodePurpose, code: string): void {
    const { database, now } = this.dependencies
    const stored = this.find(phone, purpose)
    // At exactly five minutes nothing is left, and the code has expired.
    if (!stored || timeLeftMs(stored.sentAt + codeLifetimeMs, codeLifetimeMs, now()) === 0) {
      throw new HttpRefusal(400, 'OTP_EXPIRED_OR_MISSING', '验证码无效或已过期')
    }
    // The count is checked too, so after five wrong guesses even the right code fails.
    if (stored.wrongAttempts < mostWrongAttempts && stored.codeHash === sha256(phone, code)) {
      database.run(`DELETE FROM phone_codes ${thisCode}`, phone, purpose)
      return
    }
    database.run(`UPDATE phone_codes SET wrong_attempts = wrong_attempts + 1 ${thisCode}`, phone, purpose)
    // The fifth wrong guess finds 4 stored, and 4 + 1 is no longer below 5. The row stays, so
    // later tries get the same answer until the code expires or is replaced.
    if (stored.wrongAttempts + 1 < mostWrongAttempts) throw new HttpRefusal(400, 'OTP_INVALID', '验证码不正确')
    throw new HttpRefusal(400, 'OTP_ATTEMPTS_EXHAUSTED', '验证码错误次数过多，请重新获取')
  }

  private find(phone: string, purpose: CodePurpose): StoredCode | undefined {
    const columns = 'code_hash AS codeHash, sent_at AS sentAt, wrong_attempts AS wrongAttempts'
    return this.dependencies.database.find(`SELECT ${columns} FROM phone_codes ${thisCode}`, phone, purpose)
  }
}

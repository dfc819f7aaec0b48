/*
 * Keeps announcements and each account's receipts for them in the database. The content is stored
 * as one JSON text, stamped with defaults and a time, and is parsed again on reading, when expired
 * ones are left out. A receipt belongs to one revision, so raising the revision starts its state
 * afresh. Each change to an announcement wakes the waiting requests after it is written, so that
 * they find the new state.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import { isoTime } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'

export interface Announcement {
  title: string
  presentation: 'modal_once' | 'banner' | 'inbox_only' | 'blocking_update'
  summary?: string
  content_markdown?: string
  cta?: { kind: 'url' | 'deep_link'; label: string; value: string }
  /**
   * Without a value it stays in force. A text that `Date.parse` can't read gives NaN, which is
   * never later than now, so such an announcement isn't listed.
   */
  expire_at?: string
}

interface Receipt {
  event_id: string
  revision: number
  event_type: string
}

const unseen = 'unseen'
/**
 * Dismissed and acknowledged share the top rank, so whichever came first stays.
 */
const receiptRanks: Record<string, number> = { [unseen]: 0, seen: 1, dismissed: 3, acknowledged: 3 }
/**
 * For event types without a rank of their own: `snoozed` replaces `seen` but gives way to
 * `dismissed`.
 */
const otherReceiptRank = 2

/**
 * An event id is unique within an account, not across accounts. Ids of withdrawn announcements
 * aren't given out again, thanks to AUTOINCREMENT.
 */
export const announcementTables = `
  CREATE TABLE announcements (
    id INTEGER PRIMARY KEY AUTOINCREMENT, revision INTEGER NOT NULL, content TEXT NOT NULL);
  CREATE TABLE announcement_receipts (
    account_id INTEGER NOT NULL REFERENCES accounts, event_id TEXT NOT NULL,
    announcement_id INTEGER NOT NULL REFERENCES announcements ON DELETE CASCADE,
    revision INTEGER NOT NULL, event_type TEXT NOT NULL, UNIQUE (account_id, event_id))`

export class Announcements {
  constructor(private readonly dependencies: RecordDependencies) {}

  /** Returns its id. */
  publish(announcement: Announcement): number {
    const id = this.dependencies.database.insert(
      'INSERT INTO announcements VALUES (NULL, 1, ?)',
      this.stamp(announcement),
    )
    this.dependencies.wakeups.wakeAll()
    return id
  }

  /** The new revision is unseen again for everyone. */
  revise(id: number, announcement: Announcement): void {
    // Receipts of the old revision stay in their table; they no longer count because
    // `receiptState` asks for one exact revision.
    const sql = 'UPDATE announcements SET revision = revision + 1, content = ? WHERE id = ?'
    this.dependencies.database.run(sql, this.stamp(announcement), id)
    this.dependencies.wakeups.wakeAll()
  }

  withdraw(id: number): void {
    this.dependencies.database.run('DELETE FROM announcements WHERE id = ?', id)
    this.dependencies.wakeups.wakeAll()
  }

  /** Those in force, newest first. */
  current(): (Announcement & { id: number; revision: number })[] {
    // Expiry is judged on each read, and the row itself stays.
    return this.dependencies.database
      .all<{ id: number; revision: number; content: string }>('SELECT * FROM announcements ORDER BY id DESC')
      .map(({ id, revision, content }) => ({ id, revision, ...JSON.parse(content) }))
      .filter(({ expire_at }) => !expire_at || Date.parse(expire_at) > this.dependencies.now())
  }

  /** A state never moves back: what was dismissed isn't merely seen afterwards. */
  receiptState(accountId: number, id: number, revision: number): string {
    const rank = (state: string) => receiptRanks[state] ?? otherReceiptRank
    const receipts = this.dependencies.database.all<Pick<Receipt, 'event_type'>>(
      `SELECT event_type FROM announcement_receipts
       WHERE account_id = ? AND announcement_id = ? AND revision = ? ORDER BY rowid`,
      accountId,
      id,
      revision,
    )
    // Only a strictly higher rank replaces the state: seen, snoozed, cta_clicked, seen ends as
    // `snoozed`.
    return receipts.reduce((state, { event_type }) => (rank(event_type) > rank(state) ? event_type : state), unseen)
  }

  record(accountId: number, id: number, { event_id, revision, event_type }: Receipt): void {
    const { database, noteEffect } = this.dependencies
    // A receipt for an older revision is still taken. One for a later revision, or for a withdrawn
    // announcement, is refused.
    if (revision > database.figure('SELECT revision FROM announcements WHERE id = ?', id)) {
      throw new HttpRefusal(404, 'ANNOUNCEMENT_NOT_FOUND', `There is no revision ${revision} of announcement ${id}`)
    }
    const sql = 'INSERT OR IGNORE INTO announcement_receipts VALUES (?, ?, ?, ?, ?)'
    // A repeated event id is ignored by the insert, so a client may send its receipt again without
    // a second effect being noted.
    if (database.run(sql, accountId, event_id, id, revision, event_type)) {
      noteEffect({ name: 'announcement-receipt.stored', accountId, detail: { id, revision, event_type } })
    }
  }

  private stamp(announcement: Announcement): string {
    const usual = { kind: 'notice', locale: 'zh-CN', summary: '', content_markdown: '', cta: null, expire_at: null }
    // The order matters: given fields replace the defaults, and the time comes last, so a revision
    // gets a new `published_at`.
    return JSON.stringify({ ...usual, ...announcement, published_at: isoTime(this.dependencies.now()) })
  }
}

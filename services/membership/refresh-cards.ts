/*
 * Keeps the cards that reset a quota window, and carries out their redemption. A client asks for a
 * preview, which gives the window's revision, then redeems with that revision and a request id.
 * Redeeming makes the preview anew, so a card is spent only on the state that the user confirmed.
 * The windows themselves belong to the quotas object, which does the refill.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import { isoTime } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newHexId } from '../store/tokens.ts'
import type { QuotaKind } from './plans.ts'
import type { Quotas } from './quotas.ts'

interface Card {
  id: string
  kind: QuotaKind
  expiresAt: number
  /** The id of the request that used it. */
  redeemedBy: string | null
}

/**
 * Ends in an open condition, so that callers can append theirs with AND. They all start from the
 * account and can't reach another's cards.
 */
const selectCards =
  'SELECT id, kind, expires_at AS expiresAt, redeemed_by AS redeemedBy FROM refresh_cards WHERE account_id = ?'
const alreadyRedeemed = '这张刷新卡已经使用。'

export const refreshCardTables = `
  CREATE TABLE refresh_cards (
    id TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts, kind TEXT NOT NULL,
    expires_at INTEGER NOT NULL, redeemed_by TEXT);
  CREATE INDEX refresh_cards_by_expiry ON refresh_cards (account_id, expires_at)`

interface RefreshCardsDependencies extends RecordDependencies {
  quotas: Quotas
}

/** A card sets the use of one quota window to zero, and leaves its reset time alone. */
export class RefreshCards {
  constructor(private readonly dependencies: RefreshCardsDependencies) {}

  add(accountId: number, kind: QuotaKind, expiresAt: number): string {
    const id = newHexId()
    this.dependencies.database.run(
      'INSERT INTO refresh_cards VALUES (?, ?, ?, ?, NULL)',
      id,
      accountId,
      kind,
      expiresAt,
    )
    return id
  }

  /** Those that haven't expired, the next to do so first. */
  list(accountId: number) {
    const { database, now } = this.dependencies
    // A redeemed card stays in the list until it expires. Cards with the same expiry keep their
    // order of insertion through `rowid`.
    const cards = database.all<Card>(`${selectCards} AND expires_at > ? ORDER BY expires_at, rowid`, accountId, now())
    return cards.map(({ id, kind, expiresAt, redeemedBy }) => ({
      id,
      kind,
      status: redeemedBy ? 'redeemed' : 'available',
      expires_at: isoTime(expiresAt),
    }))
  }

  preview(accountId: number, cardId: string) {
    const { quotas } = this.dependencies
    const card = this.read(accountId, cardId)
    const usage = quotas.usage(accountId).find(({ kind }) => kind === card.kind)
    const obstacle = this.findObstacle(card, usage)
    // Revision 0 means that no window is open, since stored rows start at 1. After a refill
    // nothing is used, so what remains is the whole limit.
    return {
      card_id: card.id,
      kind: card.kind,
      revision: quotas.findOpen(accountId, card.kind)?.revision ?? 0,
      can_redeem: obstacle === undefined,
      message: obstacle ?? '',
      remaining_after: usage?.limit ?? null,
      reset_at: usage?.reset_at ?? null,
    }
  }

  /** Does nothing for the request that has used the card already. */
  redeem(accountId: number, cardId: string, confirmed: { revision: number; request_id: string }): void {
    const { database, quotas, noteEffect } = this.dependencies
    const { kind, redeemedBy } = this.read(accountId, cardId)
    // This comes before the other checks, so a client that lost the reply can send the same
    // request again. It succeeds without a second refill, and tokens used since then stay counted.
    if (redeemedBy === confirmed.request_id) return
    if (redeemedBy) throw new HttpRefusal(409, 'CARD_ALREADY_REDEEMED', alreadyRedeemed)
    const { revision, can_redeem, message } = this.preview(accountId, cardId)
    // A single charge after the preview is enough: it raises the revision from 1 to 2, and the
    // confirmation no longer fits.
    if (revision !== confirmed.revision) throw new HttpRefusal(409, 'PREVIEW_STALE', '额度状态已变化，请重新确认。')
    if (!can_redeem) throw new HttpRefusal(409, 'CARD_NOT_REDEEMABLE', message)
    database.run('UPDATE refresh_cards SET redeemed_by = ? WHERE id = ?', confirmed.request_id, cardId)
    quotas.refill(accountId, kind)
    noteEffect({ name: 'card.redeemed', accountId, detail: cardId })
  }

  /**
   * The first obstacle found is the one reported. An unused window counts as one, so a card isn't
   * spent for nothing.
   */
  private findObstacle({ redeemedBy, expiresAt }: Card, usage: { used: number } | undefined): string | undefined {
    if (redeemedBy) return alreadyRedeemed
    if (expiresAt <= this.dependencies.now()) return '这张刷新卡已过期。'
    if (!usage) return '开通会员后才能使用刷新卡。'
    return usage.used === 0 ? '当前额度尚未使用，无需刷新。' : undefined
  }

  /**
   * Another account's card gives the same 404 as one that doesn't exist.
   */
  private read(accountId: number, cardId: string): Card {
    const card = this.dependencies.database.find<Card>(`${selectCards} AND id = ?`, accountId, cardId)
    if (!card) throw new HttpRefusal(404, 'CARD_NOT_FOUND', '未找到这张刷新卡。')
    return card
  }
}

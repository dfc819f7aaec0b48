/*
 * Keeps two catalogues of items priced in points and exchanges points for them. Preview and
 * redemption both run requireRedeemable and termsOf, so a preview's token is good only while the
 * price, the balance and, for a membership, the end of the periods ahead stay as they were. A
 * redemption then spends the token, books the price, lowers the stock, grants the reward and
 * stores a receipt. Receipts and history come from the redemptions table without asking whether
 * the shop is open.
 */
import { randomUUID } from 'node:crypto'
import type { Memberships } from '../membership/memberships.ts'
import { plans } from '../membership/plans.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import type { Switches } from '../switches.ts'
import { type HistoryPage, type PageQuery, receiptPage } from './history-page.ts'
import type { Points } from './points.ts'
import type { PreviewTokens } from './preview-tokens.ts'
import { rewardRefusal } from './refusals.ts'
import { listedReward, type Reward, type Rewards, tierOf } from './rewards.ts'

export type Catalog = 'points' | 'rewards'

export interface NewItem {
  catalog: Catalog
  name: string
  reward: Reward
  price: number
  remaining: number
  /**
   * Null, zero or no value at all means no limit.
   */
  perUserLimit?: number | null
}

interface Item extends NewItem {
  id: string
}

interface Confirmation {
  item_id: string
  operation_id: string
  preview_token: string
}

/**
 * Starts at FROM so that each query can choose its columns and add conditions at the end. The
 * account id and the catalogue must stay the first two parameters, in that order.
 */
const ownRedemptions = 'FROM redemptions WHERE account_id = ? AND catalog = ?'

/**
 * The CHECK makes a decrement below zero fail. The primary key leaves out the catalogue, so an
 * account can use an operation id once across both of them.
 */
export const shopTables = `
  CREATE TABLE shop_items (
    id TEXT PRIMARY KEY, catalog TEXT NOT NULL, name TEXT NOT NULL, reward TEXT NOT NULL, price INTEGER NOT NULL,
    remaining INTEGER NOT NULL CHECK (remaining >= 0), per_user_limit INTEGER);
  CREATE TABLE redemptions (
    account_id INTEGER NOT NULL REFERENCES accounts, operation_id TEXT NOT NULL, catalog TEXT NOT NULL,
    item_id TEXT NOT NULL REFERENCES shop_items, receipt TEXT NOT NULL, created_at INTEGER NOT NULL,
    PRIMARY KEY (account_id, operation_id))`

interface ShopDependencies extends RecordDependencies {
  points: Points
  rewards: Rewards
  previewTokens: PreviewTokens
  memberships: Memberships
  switches: Switches
}

/** The two catalogues of what points can buy. */
export class Shop {
  constructor(private readonly dependencies: ShopDependencies) {}

  addItem({ catalog, name, reward, price, remaining, perUserLimit = null }: NewItem): string {
    const id = randomUUID()
    // The INSERT names no columns, so these values must keep the order of shop_items. The reward
    // is stored as JSON text, which items() parses again.
    const row = [id, catalog, name, JSON.stringify(reward), price, remaining, perUserLimit]
    this.dependencies.database.run('INSERT INTO shop_items VALUES (?, ?, ?, ?, ?, ?, ?)', ...row)
    return id
  }

  list(catalog: Catalog) {
    // Items with nothing remaining stay in the list. Spreading false adds no key, so catalog
    // appears for rewards only.
    return this.items(catalog).map(({ id, name, reward, price, remaining, perUserLimit }) => ({
      id,
      name,
      reward: listedReward(reward),
      price,
      remaining,
      per_user_limit: perUserLimit,
      ...(catalog === 'rewards' && { catalog }),
    }))
  }

  preview(accountId: number, catalog: Catalog, itemId: string) {
    const { points, rewards, previewTokens } = this.dependencies
    const item = this.requireRedeemable(accountId, catalog, itemId)
    // balance_after can't fall below zero, because a price above the balance has been refused by
    // now: 2,480 points and a price of 800 leave 1,680.
    return {
      item_id: item.id,
      name: item.name,
      price: item.price,
      balance_after: points.balance(accountId) - item.price,
      reward: rewards.preview(accountId, item.reward),
      preview_token: previewTokens.issue(accountId, { subject: item.id, terms: this.termsOf(accountId, item) }),
    }
  }

  /** Returns the receipt. */
  redeem(accountId: number, catalog: Catalog, { item_id, operation_id, preview_token }: Confirmation): object {
    const { database, points, rewards, previewTokens, noteEffect, now } = this.dependencies
    const { subject, terms } = previewTokens.requireUnspent(accountId, preview_token)
    const item = this.requireRedeemable(accountId, catalog, item_id)
    // Must come before the booking, which changes the balance inside the terms. If the preview saw
    // 2,480 points and 190 were added since, the two strings differ and a new preview is needed. A
    // token issued for another item fails here too.
    if (subject !== item.id || terms !== this.termsOf(accountId, item)) throw rewardRefusal('POINTS_PREVIEW_CHANGED')

    const { name, price } = item
    // Up to here no points are booked and no stock is taken, so a refusal above costs the account
    // nothing.
    previewTokens.spend(preview_token)
    points.book(accountId, -price, `兑换${name}`)
    database.run('UPDATE shop_items SET remaining = remaining - 1 WHERE id = ?', item.id)
    const reward = rewards.grant(accountId, item.reward, { name, source: `redemption:${operation_id}` })
    const receipt = { name, price, reward }
    const row = [accountId, operation_id, catalog, item.id, JSON.stringify(receipt), now()]
    database.run('INSERT INTO redemptions VALUES (?, ?, ?, ?, ?, ?)', ...row)
    noteEffect({ name: 'points.redeemed', accountId, detail: name })
    return receipt
  }

  readReceipt(accountId: number, catalog: Catalog, operationId: string): object {
    const sql = `SELECT receipt ${ownRedemptions} AND operation_id = ?`
    const row = this.dependencies.database.find<{ receipt: string }>(sql, accountId, catalog, operationId)
    // Another account's operation, or one from the other catalogue, gets the same answer as an
    // unknown id.
    if (!row) throw rewardRefusal('REWARD_OPERATION_NOT_FOUND')
    // Returns what was stored at the redemption, so later changes to the item's name or price
    // don't show.
    return JSON.parse(row.receipt)
  }

  history(accountId: number, catalog: Catalog, page: PageQuery): HistoryPage {
    return receiptPage(this.dependencies.database, page, ownRedemptions, accountId, catalog)
  }

  /**
   * The order of the checks decides which refusal is given when several apply. It runs again at
   * redemption because stock, switches and balance may have changed since the preview.
   */
  private requireRedeemable(accountId: number, catalog: Catalog, itemId: string): Item {
    const { database, points } = this.dependencies
    this.requireOpen(catalog)
    if (!points.isEligible(accountId)) throw rewardRefusal('POINTS_ACCOUNT_INELIGIBLE')
    const item = this.items(catalog).find(({ id }) => id === itemId)
    // The search covers one catalogue, so an id from the other counts as unavailable.
    if (!item || item.remaining < 1) throw rewardRefusal('POINTS_ITEM_UNAVAILABLE')
    const redeemed = () =>
      database.figure(`SELECT count(*) ${ownRedemptions} AND item_id = ?`, accountId, catalog, itemId)
    // The count is queried only for an item with a limit. With a limit of 2, the third attempt
    // finds 2 >= 2 and is refused.
    if (item.perUserLimit && redeemed() >= item.perUserLimit) throw rewardRefusal('POINTS_REDEMPTION_LIMIT')
    if (item.reward.type === 'membership') this.refuseDowngrade(accountId, item.reward)
    if (points.balance(accountId) < item.price) throw rewardRefusal('POINTS_INSUFFICIENT')
    return item
  }

  private requireOpen(catalog: Catalog): void {
    const { switches } = this.dependencies
    if (switches.isSet('points-off')) throw rewardRefusal('POINTS_NOT_ENABLED')
    if (catalog === 'rewards' && switches.isSet('activity-rewards-off')) {
      throw rewardRefusal('ACTIVITY_REWARDS_NOT_ENABLED')
    }
    if (switches.isSet('redemptions-paused')) throw rewardRefusal('POINTS_REDEMPTIONS_PAUSED')
  }

  private refuseDowngrade(accountId: number, reward: { plan: string }): void {
    const { rank } = plans[tierOf(reward)]
    const ahead = this.dependencies.memberships.periodsAhead(accountId)
    // A single period of higher rank is enough to refuse. Equal rank passes.
    if (ahead.some(({ tier }) => plans[tier].rank > rank)) throw rewardRefusal('POINTS_DOWNGRADE_NOT_ALLOWED')
  }

  /**
   * The strings are compared whole, so both calls must build them alike. With no period ahead, or
   * for a reward other than a membership, follows is undefined and JSON.stringify leaves it out.
   */
  private termsOf(accountId: number, { price, reward }: Item): string {
    const { points, memberships } = this.dependencies
    const follows = reward.type === 'membership' ? memberships.periodsAhead(accountId).at(-1)?.endsAt : undefined
    return JSON.stringify({ price, balance: points.balance(accountId), follows })
  }

  private items(catalog: Catalog): Item[] {
    // Ordering by rowid gives the order of insertion, since the ids are random. The alias matches
    // the property name in Item.
    const sql = `
      SELECT id, catalog, name, reward, price, remaining, per_user_limit AS perUserLimit FROM shop_items
      WHERE catalog = ? ORDER BY rowid`
    return this.dependencies.database
      .all<Omit<Item, 'reward'> & { reward: string }>(sql, catalog)
      .map(row => ({ ...row, reward: JSON.parse(row.reward) }))
  }
}

/*
 * Checks the books that competing clients leave behind and returns a text for each thing that does
 * not hold. The SQL rules compare the tables with each other and with the market's points, price
 * and stock. After them, the numbers of orders, redemptions and claims are compared with what the
 * clients had confirmed. An empty list means that all of it agreed.
 */
import type { Database } from '../../services/store/database.ts'
import { dayMs } from '../../services/store/durations.ts'
import { marketRules } from './market.ts'
import type { Confirmed } from './shopper.ts'

/**
 * A claim is worth exactly one price, so claims and redemptions cancel out: an account with one
 * claim and two redemptions must come to 250 + 100 * (1 - 2) = 150 points.
 */
const { startingPoints, price, stock } = marketRules

/** Each selects the rows that break it. */
const rules = {
  "each balance is its ledger's sum, and not negative": `
    SELECT 1 FROM (SELECT balance, sum(amount) OVER (PARTITION BY account_id ORDER BY position) AS total FROM point_entries)
    WHERE balance != total OR balance < 0`,
  'each redemption and claim was booked once': `
    SELECT 1 FROM point_entries AS entry GROUP BY account_id HAVING sum(amount) != ${startingPoints} + ${price} * (
      (SELECT count(*) FROM code_claims WHERE account_id = entry.account_id) -
      (SELECT count(*) FROM redemptions WHERE account_id = entry.account_id))`,
  'no stock is overdrawn': `
    SELECT 1 FROM shop_items LEFT JOIN (SELECT item_id, count(*) AS sold FROM redemptions GROUP BY item_id) ON item_id = id
    WHERE remaining < 0 OR remaining + coalesce(sold, 0) != ${stock}`,
  'no code is overdrawn': 'SELECT 1 FROM code_claims GROUP BY code HAVING count(*) > 1',
  'each redemption gave its card or its month': `
    SELECT 1 WHERE (SELECT count(*) FROM redemptions) != (SELECT count(*) FROM refresh_cards) +
      (SELECT count(DISTINCT source) FROM membership_periods WHERE source LIKE 'redemption:%')`,
  'each paid order gave one month, and each closed one none': `
    SELECT 1 FROM orders LEFT JOIN (SELECT source, sum(ends_at - starts_at) AS ms FROM membership_periods GROUP BY source)
    ON source = 'order:' || id
    WHERE iif(status = 'paid', coalesce(ms, 0) NOT BETWEEN ${28 * dayMs} AND ${31 * dayMs}, ms IS NOT NULL)`,
  'an order is paid exactly when its money was taken':
    "SELECT 1 FROM orders WHERE (status = 'paid') != (charged_at IS NOT NULL)",
  'periods follow each other without overlap or gap': `
    SELECT 1 FROM (SELECT starts_at, lag(ends_at) OVER (PARTITION BY account_id ORDER BY ends_at) AS before FROM membership_periods)
    WHERE starts_at != before`,
}

const confirmedIn = { orders: 'orders', redemptions: 'redemptions', claims: 'code_claims' } as const

/** The rules that the books break. */
export function audit(database: Database, confirmed: Confirmed): string[] {
  // One row found is enough to break a rule. A comparison with NULL selects nothing, so an
  // account's first period, which has none before it, passes.
  const broken = Object.entries(rules).flatMap(([rule, sql]) => (database.find(sql) ? [rule] : []))
  for (const kind of ['orders', 'redemptions', 'claims'] as const) {
    const booked = database.figure(`SELECT count(*) FROM ${confirmedIn[kind]}`)
    // Fewer booked than confirmed means that something confirmed was lost; more means that
    // something took effect without being confirmed.
    if (booked !== confirmed[kind]) broken.push(`${confirmed[kind]} ${kind} were confirmed, and ${booked} booked`)
  }
  return broken
}

import { HttpRefusal } from '../http/http-refusal.ts'
import type { Memberships } from '../membership/memberships.ts'
import { plans, type Tier } from '../membership/plans.ts'
import { minuteMs } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newHexId } from '../store/tokens.ts'
import type { Switches } from '../switches.ts'

export interface Order {
  id: string
  /** What invoices know the order by. */
  orderNo: string
  accountId: number
  tier: Tier
  priceFen: number
  status: 'creating' | 'pending' | 'paid' | 'closed'
  createdAt: number
  expiresAt: number
  /** When the provider took the money. The order is paid only once it has heard of that. */
  chargedAt: number | null
}

const lifetimeMs = 15 * minuteMs
const mostListed = 20
const isOpen = "status IN ('creating', 'pending')"
const selectOrders = `
  SELECT id, order_no AS orderNo, account_id AS accountId, tier, price_fen AS priceFen, status,
    created_at AS createdAt, expires_at AS expiresAt, charged_at AS chargedAt FROM orders`

export const orderTables = `
  CREATE TABLE orders (
    id TEXT PRIMARY KEY, order_no TEXT NOT NULL UNIQUE, account_id INTEGER NOT NULL REFERENCES accounts,
    tier TEXT NOT NULL, price_fen INTEGER NOT NULL, status TEXT NOT NULL,
    created_at INTEGER NOT NULL, expires_at INTEGER NOT NULL, charged_at INTEGER);
  CREATE INDEX orders_by_account ON orders (account_id);
  CREATE INDEX open_orders ON orders (expires_at) WHERE ${isOpen}`

interface OrdersDependencies extends RecordDependencies {
  origin: string
  memberships: Memberships
  switches: Switches
}

/** Orders for one month of a plan, and the stand-in for the provider through whom they are paid. */
export class Orders {
  constructor(private readonly dependencies: OrdersDependencies) {}

  create(accountId: number, tier: Tier): string {
    const id = this.insert(accountId, tier, this.dependencies.now())
    this.dependencies.noteEffect({ name: 'order.created', accountId, detail: id })
    this.checkout(id)
    return id
  }

  /** An order of the past, which was paid at once. */
  addPaid(accountId: number, tier: Tier, paidAt: number): Order {
    const id = this.insert(accountId, tier, paidAt)
    this.dependencies.database.run("UPDATE orders SET status = 'paid', charged_at = ? WHERE id = ?", paidAt, id)
    this.dependencies.memberships.addPurchase(accountId, { tier, months: 1, source: `order:${id}` }, paidAt)
    return this.read(id)
  }

  /** Given an account, that of another is not found. */
  read(id: string, accountId?: number): Order {
    return requireOwn(this.select('id = ?', id), accountId)
  }

  readByNumber(orderNo: string, accountId: number): Order {
    return requireOwn(this.select('order_no = ?', orderNo), accountId)
  }

  /** The newest first. Closed ones are left out, lest they push the paid ones off the list. */
  listRecent(accountId: number): Order[] {
    return this.select(`account_id = ? AND status != 'closed' ORDER BY rowid DESC LIMIT ${mostListed}`, accountId)
  }

  listPayable(): Order[] {
    return this.select("status = 'pending' AND charged_at IS NULL ORDER BY rowid DESC")
  }

  paymentLink(id: string): string {
    return `${this.dependencies.origin}/pay/${id}`
  }

  /** Asks the provider for the payment link. While it is down, the order stays `creating`. */
  checkout(id: string): void {
    const { database, switches, noteEffect } = this.dependencies
    const { status, accountId } = this.read(id)
    if (status !== 'creating' || switches.isSet('payment-provider-down')) return
    database.run("UPDATE orders SET status = 'pending' WHERE id = ?", id)
    noteEffect({ name: 'payment.requested', accountId, detail: this.paymentLink(id) })
  }

  /** The provider's side: takes the money, once and only for a pending order, and sends its notice. */
  pay(id: string): void {
    const { database, switches, now } = this.dependencies
    database.transaction(() => {
      const { status, chargedAt } = this.read(id)
      if (status !== 'pending' || chargedAt !== null) return
      database.run('UPDATE orders SET charged_at = ? WHERE id = ?', now(), id)
      if (!switches.isSet('payment-notices-lost')) this.reconcile(id)
    })
  }

  /** Asks the provider whether the money has come. */
  reconcile(id: string): void {
    const order = this.read(id)
    if (order.chargedAt !== null) this.finish(order)
  }

  /** An order whose money has come is paid instead. */
  close(id: string): void {
    this.finish(this.read(id))
  }

  private finish({ id, accountId, tier, chargedAt }: Order): void {
    const { database, memberships, noteEffect, now } = this.dependencies
    const status = chargedAt === null ? 'closed' : 'paid'
    database.transaction(() => {
      if (!database.run(`UPDATE orders SET status = ? WHERE id = ? AND ${isOpen}`, status, id)) return
      if (status === 'paid') memberships.addPurchase(accountId, { tier, months: 1, source: `order:${id}` }, now())
      noteEffect({ name: `order.${status}`, accountId, detail: id })
    })
  }

  /** Nothing watches the clock: overdue orders end before any order is read. */
  private select(condition: string, ...values: (string | number)[]): Order[] {
    const { database, now } = this.dependencies
    const overdue = database.all<Order>(`${selectOrders} WHERE ${isOpen} AND expires_at <= ?`, now())
    for (const order of overdue) this.finish(order)
    return database.all(`${selectOrders} WHERE ${condition}`, ...values)
  }

  private insert(accountId: number, tier: Tier, at: number): string {
    const id = newHexId()
    const row = [id, newHexId(), accountId, tier, plans[tier].priceFen, at, at + lifetimeMs]
    this.dependencies.database.run("INSERT INTO orders VALUES (?, ?, ?, ?, ?, 'creating', ?, ?, NULL)", ...row)
    return id
  }
}

function requireOwn([order]: Order[], accountId: number | undefined): Order {
  if (order && (accountId === undefined || order.accountId === accountId)) return order
  throw new HttpRefusal(404, 'ORDER_NOT_FOUND', '未找到该订单。')
}

export function yuan(fen: number): string {
  return (fen / 100).toFixed(2)
}

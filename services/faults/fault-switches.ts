import type { ReceivedRequest } from '../http/request.ts'
import type { Fault } from './fault.ts'

/** `/api/auth/me`, `POST /api/auth/login`, or a pattern that is tried on `<method> <path>`. */
export type RequestMatch = string | RegExp

export function matches(match: RequestMatch, { method, path }: Pick<ReceivedRequest, 'method' | 'path'>): boolean {
  const address = `${method} ${path}`
  return typeof match === 'string' ? match === path || match === address : match.test(address)
}

interface Order {
  match: RequestMatch
  fault: Fault
  left: number
}

/** The faults that a test has ordered. The oldest order that matches a request is used. */
export class FaultSwitches {
  private readonly orders = new Set<Order>()

  /** Orders a fault for the next matching requests; the result withdraws the order. */
  next(match: RequestMatch, fault: Fault, times = 1): () => void {
    const order = { match, fault, left: times }
    if (times > 0) this.orders.add(order)
    return () => void this.orders.delete(order)
  }

  always(match: RequestMatch, fault: Fault): () => void {
    return this.next(match, fault, Number.POSITIVE_INFINITY)
  }

  clear(): void {
    this.orders.clear()
  }

  take(request: ReceivedRequest): Fault | undefined {
    const order = [...this.orders].find(({ match }) => matches(match, request))
    if (!order) return undefined
    order.left--
    if (order.left === 0) this.orders.delete(order)
    return order.fault
  }
}

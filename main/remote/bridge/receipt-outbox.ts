/** Posts one message of a host to the relay, and returns the answer. Its path begins with `/host/`. */
export type RelayRequest = (path: string, body: object) => Promise<Record<string, unknown>>

/** After a restart there may be thousands, and the phone's reads wait for the end of the round. */
const receiptsPerRound = 10

/** The receipts that the relay may not have yet. A round costs nothing once it has them all. */
export class ReceiptOutbox {
  private readonly unsent = new Map<string, object>()

  constructor(
    private readonly request: RelayRequest,
    private readonly path: string,
  ) {}

  add(id: string, receipt: object): void {
    this.unsent.set(id, receipt)
  }

  async send(id: string): Promise<void> {
    const receipt = this.unsent.get(id)
    if (!receipt) return
    await this.request(`${this.path}/${id}`, receipt)
    this.unsent.delete(id)
  }

  /** Up to the first failure. */
  async sendSome(): Promise<void> {
    for (const id of [...this.unsent.keys()].slice(0, receiptsPerRound)) await this.send(id)
  }
}

/** An id that no path can carry could never be acknowledged, and would hold up every receipt behind it. */
export const isReceiptId = (id: unknown): id is string => typeof id === 'string' && /^[\w-]+$/.test(id)

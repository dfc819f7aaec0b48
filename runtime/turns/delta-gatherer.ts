const gatherMs = 20

/** Every notification costs the client a copy of its state: the first piece goes at once, later ones together. */
export class DeltaGatherer {
  private pending = ''
  private timer: NodeJS.Timeout | undefined

  /** While the client is congested nothing is sent, and of what gathers only the last `keptLength` is kept. */
  constructor(
    private readonly send: (delta: string) => void,
    private readonly isCongested: () => boolean,
    private readonly keptLength: number,
  ) {}

  push(piece: string): void {
    this.pending = (this.pending + piece).slice(-this.keptLength)
    if (!this.timer) this.tick()
  }

  flush(): void {
    const delta = this.pending
    this.pending = ''
    if (delta) this.send(delta)
  }

  private tick(): void {
    this.timer = this.pending ? setTimeout(() => this.tick(), gatherMs).unref() : undefined
    if (!this.isCongested()) this.flush()
  }
}

/** The life of one turn's browser calls: what the browser keeps for them goes when the scope is retired. */
export class BrowserCallScope {
  private listeners: Set<() => void> | undefined = new Set()

  constructor(readonly turnId: string) {}

  assert(): void {
    if (!this.listeners) throw new Error('CALL_SCOPE_RETIRED')
  }

  onRetire(listener: () => void): void {
    this.assert()
    this.listeners?.add(listener)
  }

  retire(): void {
    const listeners = this.listeners ?? []
    this.listeners = undefined
    for (const listener of listeners) listener()
  }
}

interface Shared<Value> {
  value: Value
  users: number
}

/** What several users need at the same time is made for the first of them, and ended after the last. */
export class SharedByKey<Key, Value> {
  private readonly held = new Map<Key, Shared<Value>>()

  constructor(
    private readonly make: (key: Key) => Value,
    private readonly end: (value: Value) => void,
  ) {}

  find(key: Key): Value | undefined {
    return this.held.get(key)?.value
  }

  /** Each user calls `release` once. */
  hold(key: Key): { value: Value; release: () => void } {
    const shared = this.held.get(key) ?? { value: this.make(key), users: 0 }
    this.held.set(key, shared)
    shared.users++
    const release = () => {
      shared.users--
      if (shared.users > 0) return
      this.held.delete(key)
      this.end(shared.value)
    }
    return { value: shared.value, release }
  }
}

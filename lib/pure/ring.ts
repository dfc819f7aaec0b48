/** Keeps the newest few of something that goes on for ever. */
export class Ring<Item> {
  private items: Item[] = []

  constructor(private readonly capacity: number) {}

  add(item: Item): void {
    this.items.push(item)
    if (this.items.length > this.capacity) this.items.shift()
  }

  clear(): void {
    this.items = []
  }

  /** Copies, oldest first. */
  snapshot(): Item[] {
    return structuredClone(this.items)
  }
}

/** Sets an entry, which then counts as the newest, also if the map held it before. */
export function keepNewest<Key, Value>(map: Map<Key, Value>, key: Key, value: Value, capacity: number): void {
  map.delete(key)
  map.set(key, value)
  dropOldest(map, capacity)
}

/** Makes a map or a set forget what it was given first, until it holds no more than `capacity`. */
export function dropOldest<Key>(collection: Map<Key, unknown> | Set<Key>, capacity: number): void {
  for (const key of collection.keys()) {
    if (collection.size <= capacity) return
    collection.delete(key)
  }
}

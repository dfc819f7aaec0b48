import { isRecord } from '../../../lib/pure/records.ts'
import type { DesktopState } from './desktop-state.ts'

/** The maps whose entries are replaced and never changed in place, unless they were lent to a connection. */
const cachedFields: ReadonlySet<string> = new Set<keyof DesktopState>([
  'userMessages',
  'interactions',
  'agentReads',
  'agentSymbols',
  'agentPolicies',
  'sessionExecutions',
  'taskDirectory',
  'fileViews',
  'recovery',
])

const [opening, comma, closing] = [Buffer.from('{'), Buffer.from(','), Buffer.from('}')]

/** Makes the state's JSON from the bytes of the last save, and anew only what may have changed since. */
export class StateEncoder {
  private readonly cache = new WeakMap<object, { key: string; bytes: Buffer }>()
  private readonly lent = new WeakSet<object>()

  lend(entry: object): void {
    this.lent.add(entry)
  }

  encode(data: DesktopState): Buffer<ArrayBuffer> {
    const parts: Buffer[] = []
    addMembers(parts, data, (field, value) => {
      if (!cachedFields.has(field) || !isRecord(value)) return parts.push(member(field, value))
      parts.push(Buffer.from(`${JSON.stringify(field)}:`))
      return addMembers(parts, value, (key, entry) => parts.push(this.entryBytes(key, entry)))
    })
    return Buffer.concat(parts)
  }

  private entryBytes(key: string, entry: unknown): Buffer {
    if (!isRecord(entry) || this.lent.has(entry)) return member(key, entry)
    const cached = this.cache.get(entry)
    if (cached?.key === key) return cached.bytes
    const bytes = member(key, entry)
    this.cache.set(entry, { key, bytes })
    return bytes
  }
}

function addMembers(parts: Buffer[], record: object, add: (key: string, value: unknown) => unknown): void {
  const start = parts.push(opening)
  for (const [key, value] of Object.entries(record)) {
    if (value === undefined) continue
    if (parts.length > start) parts.push(comma)
    add(key, value)
  }
  parts.push(closing)
}

function member(key: string, value: unknown): Buffer {
  return Buffer.from(`${JSON.stringify(key)}:${JSON.stringify(value)}`)
}

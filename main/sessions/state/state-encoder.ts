import { isRecord } from '../../../lib/pure/records.ts'
import type { DesktopState } from './desktop-state.ts'

/** The maps and lists whose entries are replaced and never changed in place, unless they were lent to a connection. */
const cachedFields: ReadonlySet<string> = new Set<keyof DesktopState>([
  'locals',
  'userMessages',
  'interactions',
  'agentReads',
  'agentSymbols',
  'agentPolicies',
  'sessionExecutions',
  'taskDirectory',
  'fileViews',
  'recovery',
  'planEvents',
])

const comma = Buffer.from(',')

/** Makes the state's JSON from the bytes of the last save, and anew only what may have changed since. */
export class StateEncoder {
  private readonly cache = new WeakMap<object, { key: string | undefined; bytes: Buffer }>()
  private readonly lent = new WeakSet<object>()

  lend(entry: object): void {
    this.lent.add(entry)
  }

  /** Returns the text in pieces, which no later change of the state touches. */
  encode(data: DesktopState): Buffer[] {
    const fields = Object.entries(data).filter(([, value]) => value !== undefined)
    const parts: Buffer[] = []
    for (const [field, value] of fields) {
      parts.push(Buffer.from(`${parts.length > 0 ? ',' : '{'}${JSON.stringify(field)}:`))
      if (cachedFields.has(field) && value && typeof value === 'object') this.addEntries(parts, value)
      else parts.push(Buffer.from(JSON.stringify(value)))
    }
    parts.push(Buffer.from('}'))
    return parts
  }

  private addEntries(parts: Buffer[], entries: Record<string, unknown>): void {
    const isList = Array.isArray(entries)
    const start = parts.push(Buffer.from(isList ? '[' : '{'))
    for (const key of Object.keys(entries)) {
      const entry = entries[key]
      if (entry === undefined) continue
      if (parts.length > start) parts.push(comma)
      parts.push(this.entryBytes(isList ? undefined : key, entry))
    }
    parts.push(Buffer.from(isList ? ']' : '}'))
  }

  private entryBytes(key: string | undefined, entry: unknown): Buffer {
    if (!isRecord(entry) || this.lent.has(entry)) return member(key, entry)
    const cached = this.cache.get(entry)
    if (cached && cached.key === key) return cached.bytes
    const bytes = unpooled(member(key, entry))
    this.cache.set(entry, { key, bytes })
    return bytes
  }
}

function member(key: string | undefined, value: unknown): Buffer {
  return Buffer.from(`${key === undefined ? '' : `${JSON.stringify(key)}:`}${JSON.stringify(value)}`)
}

/** Short texts are encoded into blocks of 8 KB, and the last entry that is left of a block would keep all of it. */
function unpooled(bytes: Buffer): Buffer {
  const copy = Buffer.allocUnsafeSlow(bytes.length)
  copy.set(bytes)
  return copy
}

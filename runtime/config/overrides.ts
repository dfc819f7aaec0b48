import { parse } from 'smol-toml'
import { isRecord } from '../../lib/pure/records.ts'

export type SettingsTree = Record<string, unknown>

const keySegment = /"(?:[^"\\]|\\.)*"|[^.\s]+/g

/** The `-c` lines of `app-server --stdio -c key=value …`, or nothing for any other command line. */
export function findOverrideLines(args: readonly string[]): string[] | undefined {
  if (args[0] !== 'app-server') return undefined
  return args.filter((_, index) => args[index - 1] === '-c')
}

/** A later line replaces an earlier one for the same key, also for one member of a table that was set whole. */
export function applyOverrides(lines: readonly string[], onInvalid: (key: string) => void): SettingsTree {
  const tree: SettingsTree = Object.create(null)
  for (const line of lines) {
    const [key = ''] = line.split('=', 1)
    try {
      const path = (key.match(keySegment) ?? []).map(part => (part.startsWith('"') ? JSON.parse(part) : part))
      setAt(tree, path, parse(`value=${line.slice(key.length + 1)}`).value)
    } catch {
      // The parser's message quotes the value, which may be a credential.
      onInvalid(key)
    }
  }
  return tree
}

function setAt(table: SettingsTree, [name, ...rest]: string[], value: unknown): void {
  if (name === undefined) throw new Error('Empty key')
  if (rest.length === 0) {
    table[name] = value
    return
  }
  const known = table[name]
  const inner: SettingsTree = Object.assign(Object.create(null), isRecord(known) ? known : {})
  table[name] = inner
  setAt(inner, rest, value)
}

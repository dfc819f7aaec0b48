export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** The fields of a record from outside. Anything else has none. */
export function fieldsOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

export function hasOnlyKeys(value: unknown, allowed: readonly string[]): value is Record<string, unknown> {
  return isRecord(value) && Object.keys(value).every(key => allowed.includes(key))
}

/** For a key from outside: what every object inherits, such as `constructor`, is no entry of the table. */
export function isKeyOf<Key extends string>(table: Readonly<Record<Key, unknown>>, key: unknown): key is Key {
  return typeof key === 'string' && Object.hasOwn(table, key)
}

/** The entry of a key from outside. */
export function lookUp<Value>(table: Readonly<Record<string, Value>>, key: unknown): Value | undefined {
  return isKeyOf(table, key) ? table[key] : undefined
}

/** A text from outside. Anything else is none. */
export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}

/** A value from outside that must be one of a few known ones. */
export function oneOf<const Choice>(value: unknown, choices: readonly Choice[]): Choice | undefined {
  return choices.find(choice => choice === value)
}

/** Unlike `RegExp.test`, it doesn't make text of what isn't. */
export function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value)
}

export function isTextBetween(value: unknown, shortest: number, longest: number): value is string {
  return typeof value === 'string' && value.length >= shortest && value.length <= longest
}

export function isIntegerBetween(value: unknown, least: number, most = Number.MAX_SAFE_INTEGER): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= least && value <= most
}

/** Text that isn't JSON gives `undefined`, which no JSON text gives. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Ends a switch over kinds, so that the compiler names a kind that was forgotten. */
export function unreachable(value: never): never {
  throw new Error(`Unexpected value: ${JSON.stringify(value)}`)
}

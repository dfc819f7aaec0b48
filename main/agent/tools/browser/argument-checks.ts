/**
 * Holds the checks that browser tools run on their arguments before acting. The `require`, `allow`
 * and `limit` helpers end in `refuse`, which throws a `BrowserInputError` whose details tell the
 * agent which field was wrong and why.
 */
export type BrowserArguments = Record<string, unknown>

export interface BrowserInputDetails {
  /** Absent only when the arguments are no object. */
  field?: string
  reason: string
  allowed?: unknown
  received_type: string
  /** A sentence for the agent. */
  next_action?: string
}

export class BrowserInputError extends Error {
  override readonly name = 'BrowserInputError'

  constructor(readonly details: BrowserInputDetails) {
    super('INVALID_ARGUMENTS')
  }
}

/**
 * `typeof` alone would call both null and an array `object`.
 */
export function describeValueType(value: unknown): string {
  if (value === undefined) return 'missing'
  if (value === null) return 'null'
  return Array.isArray(value) ? 'array' : typeof value
}

export function refuse(
  args: BrowserArguments,
  field: string,
  reason: string,
  details: Partial<BrowserInputDetails> = {},
): never {
  // The details are spread last, so a caller can replace `received_type`. That is needed when
  // `field` is a label for two fields and no real key.
  throw new BrowserInputError({ field, reason, received_type: describeValueType(args[field]), ...details })
}

export function requirePresent(args: BrowserArguments, field: string): void {
  if (args[field] === undefined)
    refuse(args, field, 'required', { next_action: `Provide the required field ${field}.` })
}

export function requireFilled(args: BrowserArguments, ...fields: string[]): void {
  for (const field of fields) {
    requirePresent(args, field)
    if (args[field] === '')
      refuse(args, field, 'non_empty_required', { next_action: `Provide a non-empty value for ${field}.` })
  }
}

export function allowOnly(args: BrowserArguments, allowed: string[]): void {
  // Reports the first foreign key. A key that is present with the value `undefined` counts too.
  const field = Object.keys(args).find(key => !allowed.includes(key))
  if (field === undefined) return
  refuse(args, field, 'field_not_allowed_for_action', {
    allowed,
    next_action: 'Remove the field or use the matching action contract.',
  })
}

export function limitTimeout(args: BrowserArguments, field: string, maximum = 30_000): void {
  const value = args[field]
  // Judges numbers only: a missing timeout passes, and both 1 and the maximum are accepted.
  if (typeof value === 'number' && (value < 1 || value > maximum)) {
    refuse(args, field, 'integer_out_of_range', { allowed: { minimum: 1, maximum } })
  }
}

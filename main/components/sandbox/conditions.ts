/**
 * Reads the small condition language of form fields: terms joined by `&&`, each a key that may be
 * negated and compared with an operand. Validation and evaluation share `termsOf`, so they agree
 * on what a term is.
 */
const longestCondition = 4096
/**
 * The groups are negation, key, operator and operand. An operand holds no `&` or `=`, which rules
 * out `a==b`.
 */
const sandboxConditionPattern = /^(!?)([A-Za-z_]\w*)(?:(<=|>=|<|>|=)([^&=]+))?$/
const decimal = /^[+-]?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?$/i

const comparisons: Record<string, (left: number, right: number) => boolean> = {
  '<': (left, right) => left < right,
  '>': (left, right) => left > right,
  '<=': (left, right) => left <= right,
  '>=': (left, right) => left >= right,
}

/** `NaN` for what is no finite decimal number, so that every comparison with it is false. */
export function readNumber(text: string): number {
  // '1e999' has the form of a decimal but overflows to Infinity, and so gives NaN too.
  return decimal.test(text.trim()) && Number.isFinite(Number(text)) ? Number(text) : Number.NaN
}

export const isConditionAbsent = (condition: unknown) => (condition ?? '') === ''

export function isValidCondition(condition: unknown): boolean {
  if (isConditionAbsent(condition)) return true
  // A blank condition of spaces isn't absent: its single term is empty and makes it invalid.
  return typeof condition === 'string' && condition.length <= longestCondition && termsOf(condition).every(Boolean)
}

/** An absent condition never holds. */
export function evaluateSandboxCondition(condition: unknown, values: ReadonlyMap<string, string>): boolean {
  if (!isValidCondition(condition)) throw new Error('不支持的条件表达式')
  return termsOf(String(condition ?? '')).every(term => {
    // Reached by the absent condition, whose empty text gives one term that doesn't match.
    if (!term) return false
    const [, negation, key = '', operator, operand = ''] = term
    // Negation turns the whole comparison round, so `!unknown` is true for a key without a value.
    return holds(values.get(key), operator, operand) !== (negation === '!')
  })
}

function termsOf(condition: string) {
  return condition.split('&&').map(term => sandboxConditionPattern.exec(term.trim()))
}

function holds(value: string | undefined, operator: string | undefined, operand: string): boolean {
  if (value === undefined) return false
  // Without an operator, any value but empty, 'false' and '0' counts as true.
  if (operator === undefined) return !['', 'false', '0'].includes(value.toLowerCase())
  const compare = comparisons[operator]
  if (compare) return compare(readNumber(value), readNumber(operand))
  // Only `=` gets here. In `mode=slow| fast` the alternatives are trimmed, so 'fast' matches, but
  // 'Fast' doesn't.
  return operand.split('|').some(alternative => alternative.trim() === value)
}

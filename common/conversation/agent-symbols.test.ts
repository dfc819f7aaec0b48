/*
 * Tests how symbols are picked, up to and past the limits of the random number, and how stored
 * ones are parsed.
 */
import { expect, test } from 'vitest'
import { type AgentSymbol, parseAgentSymbol, pickAgentSymbol } from './agent-symbols.ts'

test('no symbol repeats before all twenty are in use', () => {
  const picked: AgentSymbol[] = []
  // With 20 free symbols, floor(0.999 × 20) is 19, the last one. The 21st pick finds none free and
  // draws from the full catalog again.
  while (picked.length < 21) picked.push(pickAgentSymbol(picked, () => 0.999))

  expect(new Set(picked.slice(0, 20).map(({ id }) => id)).size).toBe(20)
  expect(picked[0]).toMatchObject({ id: 'triad', tone: 'teal' })
  expect(picked[20]).toMatchObject({ id: 'triad' })
})

test.each([1, -0.01, Number.NaN])('the random number %d is refused', number => {
  expect(() => pickAgentSymbol([], () => number)).toThrow('INVALID_SYMBOL_RANDOM')
})

/**
 * The catalog gives the globe blue, so gold shows that the tones aren't tied to ids.
 */
const stored = { schemaVersion: 1, catalogVersion: '0.1.0', id: 'globe', tone: 'gold' }

test('a stored symbol may have any tone and loses unknown fields', () => {
  expect(parseAgentSymbol({ ...stored, extra: true })).toEqual(stored)
})

test.each([{ catalogVersion: '0.2.0' }, { id: 'moon' }, { tone: 'constructor' }])('one with %o is invalid', fields => {
  expect(parseAgentSymbol({ ...stored, ...fields })).toBeUndefined()
})

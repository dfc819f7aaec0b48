/*
 * Checks how children of a session get their symbols, with a stubbed save and a fixed random
 * source. The cases cover concurrent calls, two tables over one stored map, an unreadable record
 * and failing saves. In each, `snapshot` may show only what has been saved.
 */
import { expect, test, vi } from 'vitest'
import { AgentSymbolTable, symbolOwnerChanged } from './agent-symbol-table.ts'

function aTable(stored: Record<string, unknown> = {}) {
  const given = { stored, save: vi.fn(async () => {}), changed() {}, diagnostic: vi.fn(), active: vi.fn(() => true) }
  // The constant random value makes the picks repeatable, which is why the tests can name the
  // symbols.
  return { ...given, table: new AgentSymbolTable({ ...given, random: () => 0 }) }
}

test('children that are found together get different symbols, each saved once before it shows', async () => {
  const { table, save } = aTable()
  // The two calls for `a` share one assignment, so three calls lead to two saves.
  const ensured = Promise.all(['a', 'a', 'b'].map(threadId => table.ensure(threadId)))
  expect(table.snapshot()).toEqual({})
  await ensured
  expect(table.snapshot()).toMatchObject({ a: { id: 'bloom' }, b: { id: 'globe' } })
  expect(save).toHaveBeenCalledTimes(2)
})

test('two tables of one session agree on a symbol', async () => {
  const stored = {}
  const tables = [aTable(stored), aTable(stored)]
  // Both tables were made while the map was empty. The second finds the first one's choice in the
  // map when it assigns.
  for (const { table } of tables) await table.ensure('a')
  expect(tables.map(({ table }) => table.snapshot())).toEqual([stored, stored])
  expect(tables.map(({ diagnostic }) => diagnostic.mock.calls)).toEqual([[], []])
})

test('a record of another version is neither shown nor replaced', async () => {
  const { table, stored, diagnostic } = aTable({ a: { catalogVersion: '2' } })
  await table.ensure('a')
  expect(table.snapshot()).toEqual({})
  expect(stored).toEqual({ a: { catalogVersion: '2' } })
  expect(diagnostic).toHaveBeenCalledWith(new Error('AGENT_SYMBOL_INVALID_RECORD'))
})

test.each([
  ['ENOSPC', 3],
  [symbolOwnerChanged, 1],
])('a save that fails with %s is tried %i times, and the symbol stays reserved', async (failure, attempts) => {
  const { table, save, diagnostic } = aTable()
  save.mockRejectedValue(new Error(failure))
  await table.ensure('a')
  // A full disk gives the first attempt and one after each of the two delays. A changed owner is
  // not retried.
  expect(save.mock.calls.length).toBe(attempts)
  expect(table.snapshot()).toEqual({})
  expect(diagnostic).toHaveBeenCalledWith(new Error(failure))

  save.mockResolvedValue()
  // `b` goes first to show that the unsaved `bloom` is still held for `a`.
  await table.ensure('b')
  await table.ensure('a')
  expect(table.snapshot()).toMatchObject({ a: { id: 'bloom' }, b: { id: 'globe' } })
})

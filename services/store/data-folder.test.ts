/*
 * Opens the same data folder twice, the second time with another table definition, and checks
 * whether the stored note is still there or its folder was put aside.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { openDataFolder } from './data-folder.ts'

// The first definition differs only in whitespace, which the version ignores; the second adds a
// column.
test.each([
  { later: 'CREATE TABLE notes (\n  text TEXT\n)', notes: 1, foldersAside: 0 },
  { later: 'CREATE TABLE notes (text TEXT, author TEXT)', notes: 0, foldersAside: 1 },
])('a start with $later finds $notes notes', async ({ later, notes, foldersAside }) => {
  const folder = join(await temporaryFolder(), 'services')
  const aside: string[] = []
  const open = (table: string) => openDataFolder(folder, [table], path => aside.push(path))
  const first = open('CREATE TABLE notes (text TEXT)')
  first.run(`INSERT INTO notes (text) VALUES ('kept')`)
  first.close()

  const second = open(later)

  expect(second.figure('SELECT count(*) FROM notes')).toBe(notes)
  // The folder put aside must still hold the old database file.
  expect(aside.filter(path => existsSync(join(path, 'services.sqlite')))).toHaveLength(foldersAside)
  second.close()
})

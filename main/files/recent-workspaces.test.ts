/*
 * Saves and lists folders in a temporary place to check the order, the limit and the separation of
 * accounts.
 */
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { RecentWorkspaces } from './recent-workspaces.ts'

test('each account keeps its twelve newest folders, each once', async () => {
  const recent = new RecentWorkspaces(await temporaryFolder())
  // Saves started together keep their order. `a` drops out as the thirteenth, and the second `c`
  // moves to the front.
  await Promise.all([...'abcdefghijklmc'].map(name => recent.save('one', `/data/${name}`)))
  expect((await recent.list('one')).map(({ name }) => name).join('')).toBe('cmlkjihgfedb')
  expect(await recent.list('other')).toEqual([])
  await expect(recent.save('../one', '/data')).rejects.toThrow('account key')
})

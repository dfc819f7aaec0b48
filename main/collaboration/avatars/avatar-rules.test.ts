/*
 * Tests the avatar rules that need neither a service nor a cache: which addresses count, which
 * feed answers are accepted, how polling turns cover many paths, and how downloads queue. The
 * cases for refused answers start from one valid answer and spoil a single field, so that a
 * refusal can be put down to that field.
 */
import { expect, test } from 'vitest'
import { friendAvatarPath, groupMemberAvatarPath } from '../../../common/collaboration/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { readAvatarChanges } from './avatar-changes.ts'
import { AvatarDownloadLimiter } from './avatar-download-limiter.ts'
import { normalizeAvatarPath } from './avatar-path.ts'
import { nextTurn } from './watch-timing.ts'

const hex = 'a'.repeat(32)
const owner = `principal_${hex}`
const principal = `/api/v1/collaboration/principals/${owner}/avatar`
const group = `/api/v1/collaboration/research-groups/group_${hex}/avatar`

test.each([
  '/api/auth/avatar',
  group,
  principal,
  groupMemberAvatarPath(owner, `group_${hex}`),
  friendAvatarPath(owner, `friendship_${hex}`),
])('%s is an avatar path', path => {
  expect(normalizeAvatarPath(path)).toBe(path)
  // The same address without its /api prefix has to come out with it.
  expect(normalizeAvatarPath(path.slice('/api'.length))).toBe(path)
})

test.each([
  '/auth/me',
  '//auth/avatar',
  '/auth/avatar?size=96',
  '/auth/avatar#a',
  `${group}?group_id=group_${hex}`,
  `${principal}?group_id=friendship_${hex}`,
  `${principal}?group_id=group_${hex}&v=1`,
  `${principal}/../../../../../auth/me`,
  friendAvatarPath(owner, undefined),
  ['/auth/avatar'],
])('%j is none', path => {
  expect(() => normalizeAvatarPath(path)).toThrow('Invalid avatar')
})

const change = { path: principal, owner, revision: 'none', available: false }

test.each([
  [{ changes: [change, change] }, '头像同步响应无效。'],
  [{ changes: [{ ...change, path: '/api/auth/avatar' }] }, '头像同步响应无效。'],
  [{ changes: [{ ...change, owner: `principal_${'b'.repeat(32)}` }] }, '头像同步响应无效。'],
  [{ changes: [{ ...change, available: true }] }, '头像同步响应无效。'],
  [{ lease_seconds: 31 }, '头像同步响应无效。'],
  [{ changes: [] }, '头像版本缺失。'],
])('an answer with %j is refused', (fault, message) => {
  const answer = { schema_version: 'vrd.avatar-changes/v1', changes: [change], lease_seconds: 30 }
  // Two paths are asked, and the valid answer covers only the principal; the group may be left out
  // because it counts as known. An empty list leaves out the principal, which doesn't, hence the
  // other message.
  const read = (given: object) => readAvatarChanges(given, [principal, group], path => path === group)
  expect(read(answer)).toEqual({ changes: [change], leaseMs: 30_000 })
  expect(() => read({ ...answer, ...fault })).toThrow(message)
})

test.each([
  [64, 1, 20],
  [65, 2, 9],
  [512, 8, 1],
])('%i avatars are all watched within %i turns of %i s', (count, turns, waitSeconds) => {
  const paths = Array.from({ length: count }, (_, index) => String(index))
  const watched = new Set<string>()
  for (let turn = 0, offset = 7; turn < turns; turn++) {
    const next = nextTurn(paths, offset)
    expect(next.batch.length).toBe(64)
    expect(next.waitSeconds).toBe(waitSeconds)
    for (const path of next.batch) watched.add(path)
    // Carried over as AvatarWatch does between polls. With 64 paths a turn, 65 need at least 2
    // turns and 512 need 8, so the counts leave no turn to spare.
    offset = next.nextOffset
  }
  expect(watched.size).toBe(count)
})

test('downloads wait their turn, and one that is called off while waiting never begins', async () => {
  const limiter = new AvatarDownloadLimiter(2)
  const gate = deferred()
  const begun: string[] = []
  const abort = new AbortController()
  const run = (name: string, signal = new AbortController().signal) =>
    limiter.run(async () => {
      begun.push(name)
      await gate.promise
      // a and b fail, which shows that a failed download gives its slot on too.
      if (name < 'c') throw new Error('failed')
    }, signal)

  const outcomes = Promise.allSettled([run('a'), run('b'), run('c', abort.signal), run('d'), run('e')])
  expect(begun).toEqual(['a', 'b'])
  // c is still in the queue here, so the two slots go to d and e.
  abort.abort()
  gate.resolve()
  expect((await outcomes).map(({ status }) => status === 'fulfilled')).toEqual([false, false, false, true, true])
  expect(begun).toEqual(['a', 'b', 'd', 'e'])
})

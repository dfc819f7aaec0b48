/*
 * Tests DropSession through its requests, with a clock, an account revision and a task maker that
 * all read or write one mutable `world`.
 */
import { expect, test } from 'vitest'
import { Fence } from '../../../common/fence.ts'
import { failureOf } from '../../account/account.fixture.ts'
import { DropSession } from './drop-session.ts'

async function aDrop() {
  const world = { nowMs: 0, revision: 1, created: [] as string[][] }
  const drops = new DropSession({
    clock: { now: () => world.nowMs },
    accountFence: () => new Fence(() => [world.revision]),
    // `push` returns the new length, so the first task gets the id "1".
    createTask: async paths => ({ kind: 'transfer-task', taskId: String(world.created.push(paths)) }),
  })
  const begun = await drops.request({ kind: 'begin', parentId: null })
  return { world, send: (kind: string, more = {}) => failureOf(drops.request({ ...begun, kind, ...more })) }
}

test('the batches of a drop make one task, whatever was refused in between', async () => {
  const { world, send } = await aDrop()
  // Only the first and last batches are valid. The others are one path over the limit of 200, an
  // empty path, and a path with a NUL.
  for (const paths of [['/a'], Array(201).fill('/x'), [''], ['/x\0'], ['/b']]) {
    // Exactly the lifetime, which still counts as alive. Refused batches renew it too, or '/b'
    // would come too late.
    world.nowMs += 60_000
    await send('append', { paths })
  }
  expect(await send('other')).toBe('INVALID_INPUT 无效拖入操作。')
  expect(await send('finish')).toBe('no failure')
  expect(await send('finish')).toMatch(/EXPIRED/)
  expect(world.created).toEqual([['/a', '/b']])
})

// One millisecond past the lifetime, or another account revision.
test.each([{ nowMs: 60_001 }, { revision: 2 }])('a drop has expired after %j', async change => {
  const { world, send } = await aDrop()
  Object.assign(world, change)
  expect(await send('append', { paths: ['/a'] })).toBe('CLOUD_DROP_EXPIRED 拖入操作已失效，请重新拖入。')
})

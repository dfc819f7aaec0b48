/*
 * Joins a real `ViewSender` to `createTaskStatus` through a fake link, and checks that the page
 * ends up with whole overviews although only changes are sent.
 */
import { expect, test } from 'vitest'
import { emptyTaskOverview, type TaskOverview, ViewSender } from '../common/workbench/index.ts'
import type { PageLink } from '../lib/pure/wire/page-link.ts'
import { createTaskStatus } from './task-status.ts'

const aTask = (taskId: string, title = '比较') =>
  ({ taskId, title, status: 'completed', reasons: [] }) as unknown as TaskOverview['tasks'][number]

test('only changed tasks cross the bridge, and after a lost push the page reads the overview again', async () => {
  const overview = { ...emptyTaskOverview(), tasks: Array.from({ length: 500 }, (_, index) => aTask(`t${index}`)) }
  const sender = new ViewSender('taskId')
  const seen: TaskOverview[] = []
  let push = (_: unknown) => {}
  let lastLength = 0
  let reads = 0
  // Going through JSON text keeps the two sides from sharing objects, and the length shows how
  // much was sent.
  const cross = (value: object) => {
    const text = JSON.stringify(value)
    lastLength = text.length
    return JSON.parse(text)
  }
  const { browserTaskControl, onTaskStatus } = createTaskStatus({
    on(_: string, listener: typeof push) {
      push = listener
    },
    invoke: async (_: string, { readerId }: { readerId: string }) => {
      reads++
      return { ok: true, value: cross(sender.pack(overview, readerId)) }
    },
  } as unknown as PageLink)
  onTaskStatus(overview => seen.push(overview))
  const publish = () => push(cross(sender.packForLastReader(overview)))

  const first = await browserTaskControl({ kind: 'state' })
  // The last task moves to the front, which puts `t0` at index 1, where the next line gives it a
  // new title.
  overview.tasks.unshift(overview.tasks.pop() as TaskOverview['tasks'][number])
  overview.tasks[1] = aTask('t0', '画图')
  publish()
  expect(lastLength).toBeLessThan(400)
  expect(seen).toEqual([overview])
  // `t1` has moved from index 1 to 2 and must still be the same object.
  expect(seen[0]?.tasks[2]).toBe(first.ok && first.value.tasks[1])

  overview.tasks.length = 3
  // Packed but not pushed, which plays the lost push. The next one builds on a state that the page
  // never got, so a second read follows.
  sender.packForLastReader(overview)
  overview.tasks.length = 2
  publish()
  await expect.poll(() => seen.at(-1)).toEqual(overview)
  expect(reads).toBe(2)
})

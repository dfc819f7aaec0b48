/*
 * Starts eight requests at once while the only copy is held open by a promise, and compares what
 * has ended before and after that promise resolves.
 */
import { expect, test } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { ActionOrder } from './action-order.ts'

test('while a large folder is copied all else goes on, but for what would change its names', async () => {
  const order = new ActionOrder(() => 1)
  const copying = deferred()
  const ended: string[] = []
  async function act(kind: string, path: string, target?: string) {
    await order.run({ kind, projectId: 'p', path, target }, async () => kind === 'copy' && copying.promise)
    ended.push(`${kind} ${path}`)
  }
  const others = [
    act('copy', 'reads', 'runs/reads'),
    act('save', 'reads/notes.md'),
    act('rename', 'a.csv', 'b.csv'),
    act('list', 'runs'),
    act('rename', 'reads/a.fastq', 'reads/b.fastq'),
    act('trash', 'runs'),
    act('save', 'b.csv'),
    act('list', ''),
  ]
  // One turn of the event loop is enough for what isn't held up to end.
  await new Promise(setImmediate)
  expect(ended).toEqual(['save reads/notes.md', 'rename a.csv', 'save b.csv', 'list runs', 'list '])
  copying.resolve()
  await Promise.all(others)
  // The rename is inside the copy's source and `runs` is above its target, so both had to wait.
  expect(ended.slice(5)).toEqual(['copy reads', 'rename reads/a.fastq', 'trash runs'])
})

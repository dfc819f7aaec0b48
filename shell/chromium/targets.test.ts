/*
 * Plays Chromium's part over two in-memory streams, so that a window can be attached, named and
 * detached in an exact order.
 */
import { PassThrough } from 'node:stream'
import { expect, test, vi } from 'vitest'
import { Pipe } from './pipe.ts'
import { Targets } from './targets.ts'

test('a window that closes while it opens is a failure, and not a window that never answers', async () => {
  const output = new PassThrough()
  const input = new PassThrough()
  const opening = new Targets(new Pipe(output, input).root).openWindow('about:blank', {})
  // The answer must carry the id that the pipe gave this call, so it is read from what was
  // written.
  const [, id] = await vi.waitUntil(() => /"id":(\d+),"method":"Target.createTarget"/.exec(String(output.read())))

  const targetInfo = { targetId: 'window', type: 'page' }
  const messages = [
    { method: 'Target.attachedToTarget', params: { sessionId: 'session', targetInfo, waitingForDebugger: true } },
    { id: Number(id), result: { targetId: 'window' } },
    { method: 'Target.detachedFromTarget', params: { sessionId: 'session' } },
  ]
  // One write makes one chunk, so the session has ended before `openWindow` continues with its
  // answer.
  input.write(messages.map(message => `${JSON.stringify(message)}\0`).join(''))

  await expect(opening).rejects.toThrow('The new window closed at once')
})

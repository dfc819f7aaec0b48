/*
 * These tests record the frames that an outbox sends, on fake timers. Text frames are shown as the
 * names of their lines, so one inner list is one wake of the page.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { MiB } from '../../lib/pure/sizes.ts'
import { Outbox } from './outbox.ts'

function anOutbox() {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const frames: (string | string[])[] = []
  const nameOf = (line: string): string => JSON.parse(line).channel ?? JSON.parse(line).kind
  const outbox = new Outbox({
    send: frame => frames.push(typeof frame === 'string' ? frame.split('\n').map(nameOf) : 'binary'),
    offer: () => '/ticket',
  })
  const push = (channel: string, ...values: unknown[]) => outbox.add({ kind: 'push', channel, values })
  return { outbox, frames, push }
}

test('a lone push goes at once, a burst once a frame', () => {
  const { frames, push } = anOutbox()
  for (const channel of ['a', 'b', 'c']) push(channel)
  expect(frames).toEqual([['a']])
  // The timer sends `b` and `c` after 16 ms, finds nothing after 32 ms and stops. That is why `d`
  // goes at once.
  vi.advanceTimersByTime(100)
  push('d')
  expect(frames).toEqual([['a'], ['b', 'c'], ['d']])
})

test('neither an answer nor bytes overtake a waiting push', () => {
  const { outbox, frames, push } = anOutbox()
  push('a')
  push('b')
  // The bytes push the waiting `b` out first. One byte travels as a binary frame, while 4 MiB lies
  // above the limit of 2 MiB and becomes a `bytes` ticket.
  push('c', new Uint8Array(1), new Uint8Array(4 * MiB))
  // An answer doesn't wait for the pause, and it takes `c` along in front of it.
  outbox.add({ kind: 'answer', id: 1, value: null })
  expect(frames).toEqual([['a'], ['b'], 'binary', ['bytes'], ['c', 'answer']])
})

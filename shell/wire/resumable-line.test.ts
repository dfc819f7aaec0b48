/*
 * Tests `ResumableLine` without sockets or clocks. Each end writes into a plain array, and the
 * tests carry frames across by hand, so they decide what arrives before a cut. Connecting again
 * drops whatever was still under way.
 */
import { expect, test } from 'vitest'
import { type LineFrame, ResumableLine } from './resumable-line.ts'

function anEnd() {
  // Delayed work is just collected, so an owed count goes out when a test calls it.
  const timers: (() => void)[] = []
  const line = new ResumableLine((_delayMs, work) => timers.push(work))
  return { line, timers, underWay: [] as LineFrame[], heard: [] as LineFrame[] }
}

type End = ReturnType<typeof anEnd>

function connect(...ends: End[]): void {
  for (const end of ends) {
    end.underWay = []
    end.line.connect(frame => end.underWay.push(frame))
  }
}

function carry(from: End, to: End, count = from.underWay.length): void {
  to.heard.push(...from.underWay.splice(0, count).filter(frame => to.line.hear(frame)))
}

// Four frames are under way at the cut: the count `0`, 'early', the byte and 'third'. If three
// arrive, b has received two, and its count `2` on the next socket makes a go on from 'third'.
test.each([0, 1, 2, 3, 4])('a socket that is cut after %i frames loses and doubles none', arrived => {
  const a = anEnd()
  const b = anEnd()
  const frames = ['early', Uint8Array.of(7), 'third', 'while cut', 'before the count', 'after'] as const
  a.line.send(frames[0])
  connect(a, b)
  a.line.send(frames[1])
  a.line.send(frames[2])
  carry(a, b, arrived)
  a.line.disconnect()
  a.line.send(frames[3])

  connect(a, b)
  a.line.send(frames[4])
  carry(b, a)
  a.line.send(frames[5])
  carry(a, b)

  expect(a.heard).toEqual([])
  expect(b.heard).toEqual(frames)
})

test('what the other end has confirmed is let go', () => {
  const a = anEnd()
  const b = anEnd()
  connect(a, b)
  for (const frame of ['one', 'two']) a.line.send(frame)
  carry(a, b)
  // One timer serves both texts, as the second finds a count already owed.
  expect(b.timers).toHaveLength(1)
  b.timers[0]?.()
  carry(b, a)
  a.line.send('three')

  const stranger = anEnd()
  connect(a, stranger)
  // The stranger's count is `0`, so a would repeat to it everything that it still held.
  carry(stranger, a)
  carry(a, stranger)

  expect(stranger.heard).toEqual(['three'])
})

test('a few pieces are under way at a time, and what was sent after them stays behind', () => {
  const a = anEnd()
  const b = anEnd()
  const pieces = [1, 2, 3, 4, 5].map(number => Uint8Array.of(number))
  connect(a, b)
  for (const piece of pieces) a.line.send(piece, true)
  a.line.send('text')
  carry(a, b)
  expect(b.heard).toEqual(pieces.slice(0, 3))

  // Cut before the counts arrive.
  connect(a, b)
  // On the new socket b's count is `3`, which lets pieces 4 and 5 go, and then the text.
  for (let turn = 0; turn < 3; turn++) {
    carry(b, a)
    carry(a, b)
  }
  expect(b.heard).toEqual([...pieces, 'text'])
})

import { expect, test, vi } from 'vitest'
import { Emitter } from './emitter.ts'

test('ending one of two subscriptions of the same function leaves the other', () => {
  const events = new Emitter<{ change: [number] }>()
  const listener = vi.fn()
  const end = events.on('change', listener)
  events.on('change', listener)

  end()
  events.emit('change', 1)

  expect(listener.mock.calls).toEqual([[1]])
})

test('an event reaches neither those who left nor those who came while it was told', () => {
  const events = new Emitter<{ change: [] }>()
  const [leaver, newcomer] = [vi.fn(), vi.fn()]
  events.on('change', () => {
    endLeaver()
    events.on('change', newcomer)
  })
  const endLeaver = events.on('change', leaver)

  events.emit('change')

  expect(leaver).not.toHaveBeenCalled()
  expect(newcomer).not.toHaveBeenCalled()
})

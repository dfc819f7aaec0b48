/*
 * Checks which states `WindowState` hands to a new frame after the user has changed the old one. A
 * fake frame records each `setState` in `states` and reports the last entry as its current state,
 * so pushing to that list plays the user's choice.
 */
import { setImmediate as settled } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { Emitter } from '../../lib/pure/emitter.ts'
import type { Frame, FrameState } from './frame.ts'
import { WindowState } from './window-state.ts'

const size = { width: 900, height: 700 }

function aFrame() {
  const states: FrameState[] = []
  const frame: Partial<Frame> = {
    native: Promise.resolve(undefined),
    read: async () => ({ windowId: 1, state: states.at(-1) ?? 'normal', bounds: { x: 0, y: 0, ...size } }),
    setState: async state => void states.push(state),
    setMinimumSize() {},
  }
  return { frame: frame as Frame, states }
}

// A return to normal leaves nothing to hand on, while minimising a maximised window keeps both
// states, in that order.
test.each<[FrameState[], FrameState[]]>([
  [['maximized'], ['maximized']],
  [['maximized', 'normal'], []],
  [['fullscreen'], ['fullscreen']],
  [
    ['maximized', 'minimized'],
    ['maximized', 'minimized'],
  ],
])('after the user has taken a lost frame through %j, the next one is given %j', async (chosen, given) => {
  const state = new WindowState({ ...size, minWidth: 1, minHeight: 1, preload: '' }, new Emitter())
  const lost = aFrame()
  const next = aFrame()
  state.attach(lost.frame)
  for (const choice of chosen) {
    lost.states.push(choice)
    state.observe({ focused: true, ...size })
    // Promise callbacks queued so far run before the next choice.
    await settled()
  }

  state.detach()
  state.attach(next.frame)
  await settled()

  expect(next.states).toEqual(given)
})

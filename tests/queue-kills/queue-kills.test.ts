/*
 * Runs trials until 20 kills have fallen and checks whom they hit; the order of messages is
 * asserted within each trial.
 */
import { expect, test } from 'vitest'
import { killWhileSending } from './kill-rounds.ts'
import { victims } from './kill-trial.ts'

test('after 20 kills among queued messages, each stands once and in order in the history and before the model', async () => {
  const killed = await killWhileSending({ kills: 20, sideBySide: 5 })

  expect(new Set(killed), 'every kind of process was hit').toEqual(new Set(victims))
}, 600_000)

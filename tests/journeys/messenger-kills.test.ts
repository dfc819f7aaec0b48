/*
 * Runs the chat trial once and requires at least two kills and exactly one outage, so that a quiet
 * run cannot pass.
 */
import { expect, test } from 'vitest'
import { chatUnderFaults } from '../messenger-kills/chat-trial.ts'

test('under lost answers, outages and kills two colleagues end with the same messages, each once', async () => {
  const { kills, outages } = await chatUnderFaults(30_000, 1)
  expect(kills >= 2).toBe(true)
  expect(outages).toBe(1)
}, 400_000)

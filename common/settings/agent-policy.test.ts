/*
 * Pins down how agent settings are mapped to model efforts and which policies pass validation.
 */
import { expect, test } from 'vitest'
import { mapAgentEffort, validateAgentPolicy } from './index.ts'

test('the efforts of the settings become those of the models, and anything else the middle one', () => {
  // `max` is a model's word, not a setting, so it falls back to medium like undefined does, and
  // medium maps to `high`.
  expect(['low', 'medium', 'high', 'max', undefined].map(mapAgentEffort)).toEqual([
    'low',
    'high',
    'max',
    'high',
    'high',
  ])
})

test('a policy is copied, may be absent, and is otherwise refused', () => {
  const policy = { version: 1, multiAgentVersion: 'v2', memoryVersion: 'v1', maxConcurrentSubagents: 20 }

  // The unknown key is dropped, not refused.
  expect(validateAgentPolicy({ ...policy, unknown: true })).toEqual(policy)
  expect(validateAgentPolicy(undefined)).toBeUndefined()
  // Null counts as a bad policy, unlike undefined, and 21 is one above the limit.
  for (const bad of [null, { ...policy, version: 2 }, { ...policy, maxConcurrentSubagents: 21 }]) {
    expect(() => validateAgentPolicy(bad)).toThrow('INVALID_AGENT_POLICY')
  }
})

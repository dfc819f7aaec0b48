import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { defaultAppSettings } from '../../../common/settings/index.ts'
import { FakeDesktop } from '../../../tests/support/fake-desktop.ts'
import { ContextRingSetting, contextUsagePercent } from './context-usage.ts'

test.each([
  [0, 300, 0],
  [1, 300, 0],
  [2, 300, 1],
  [400, 300, 100],
  [1, 0, undefined],
  [-1, 300, undefined],
  [1.5, 300, undefined],
])('%d of %d tokens are %s percent', (used, window, percent) => {
  expect(contextUsagePercent({ used, window })?.percent).toBe(percent)
})

const result = (accountRevision: number, revision: number, showContextUsage: boolean) => ({
  accountRevision,
  settings: { ...defaultAppSettings(), revision, showContextUsage },
})

test.each([
  ['the read alone', [], true],
  ['a push that overtook the read', [result(1, 0, false)], false],
  ['an older account', [result(2, 0, true), result(1, 9, false)], true],
  ['older settings', [result(2, 5, true), result(2, 4, false)], true],
  ['a reset', [result(2, 5, true), null], false],
  ['settings that begin anew after a reset', [result(2, 5, false), null, result(2, 0, true)], true],
])('the ring after %s', async (_case, pushed, shown) => {
  const fake = new FakeDesktop().answer('vrd:app-settings', () => result(1, 1, true))
  const setting = new ContextRingSetting(fake.desktop)
  setting.start()
  for (const push of pushed) fake.push('vrd:app-settings-state', push)
  await setImmediate()
  expect(setting.state.shown).toBe(shown)
})

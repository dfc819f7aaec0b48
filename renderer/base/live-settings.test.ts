/*
 * Sets pushes from a fake desktop against the store's first read, and checks which settings it
 * ends up with.
 */
import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { defaultAppSettings } from '../../common/settings/index.ts'
import { FakeDesktop } from '../../tests/support/window/fake-desktop.ts'
import { LiveSettings } from './live-settings.ts'

const result = (accountRevision: number, revision: number, showContextUsage: boolean) => ({
  accountRevision,
  settings: { ...defaultAppSettings(), revision, showContextUsage },
})

test.each([
  ['the read alone', [], true],
  ['a push that overtook the read', [result(1, 0, false)], false],
  ['an older account', [result(2, 0, true), result(1, 9, false)], true],
  ['older settings', [result(2, 5, true), result(2, 4, false)], true],
  ['a reset', [result(2, 5, true), null], undefined],
  ['settings that begin anew after a reset', [result(2, 5, false), null, result(2, 0, true)], true],
])('the switch after %s', async (_case, pushed, shown) => {
  // The read answers with revisions 1 and 1. A push of 1 and 0 is older and still wins, because it
  // aborts the read.
  const fake = new FakeDesktop().answer('vrd:app-settings', () => result(1, 1, true))
  const setting = new LiveSettings(fake.desktop)
  setting.start()
  for (const push of pushed) fake.push('vrd:app-settings-state', push)
  // Gives the read's promises time to settle, or the first case would find no settings yet.
  await setImmediate()
  expect(setting.state.settings?.showContextUsage).toBe(shown)
})

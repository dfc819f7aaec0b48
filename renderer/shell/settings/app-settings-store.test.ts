/*
 * Runs the settings store against a fake desktop that keeps settings, can be told how to answer
 * and can push states. The tests cover the order of saves, the recovery from conflicts and
 * failures, which pushed results are taken, and what happens to a save whose account goes away.
 */
import { expect, test, vi } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { aSettingsResult, StandingDesktop } from '../desktop.fixture.ts'
import { AppSettingsStore } from './app-settings-store.ts'

/**
 * Returns once the first read has ended, well or badly. Reads ask without an argument, so
 * `filter(Boolean)` leaves just the updates that were sent.
 */
async function aForm(fake = new StandingDesktop()) {
  const store = new AppSettingsStore(fake.desktop, 1)
  store.start()
  await vi.waitUntil(() => store.state.held ?? store.state.failure, { interval: 1 })
  return { fake, store, saves: () => fake.asked('vrd:app-settings').filter(Boolean) }
}

test('saves one change at a time, each on the revision that the last one made', async () => {
  const { store, saves } = await aForm()
  // Both calls start before an answer can come. The second finds `saving` set and is dropped, so
  // `webSearchEnabled` is in neither request below.
  await Promise.all([store.save({ showReasoning: true }), store.save({ webSearchEnabled: false })])
  await store.save({ defaultModel: null })
  expect(saves()).toEqual([
    { accountRevision: 1, revision: 0, patch: { showReasoning: true } },
    { accountRevision: 1, revision: 1, patch: { defaultModel: null } },
  ])
})

test('a conflict shows what is stored, and the change is not sent again', async () => {
  const { fake, store, saves } = await aForm()
  // The desktop moves to revision 5 while the store still holds 0, so the save is made on a state
  // that is gone.
  fake.settings = aSettingsResult(5, { maxConcurrentSubagents: 3 })
  await store.save({ showReasoning: true })
  expect(store.state).toEqual({ held: fake.settings, saving: false })
  expect(saves()).toHaveLength(1)
})

test('when the read after a conflict fails, retrying reads and doesn’t save', async () => {
  const { fake, store, saves } = await aForm()
  // One handler fails both ways: a call with an update meets the conflict, and the read that
  // follows it has no argument and gets the plain error.
  fake.answer('vrd:app-settings', update =>
    Promise.reject(update ? new DesktopError('SETTINGS_CONFLICT', '设置已更新') : new Error()),
  )
  await store.save({ showReasoning: true })
  expect(store.state.failure).toEqual({ message: '无法读取设置，请重试。' })
  fake.keepSettings()
  await store.retry()
  expect(store.state.failure).toBeUndefined()
  expect(saves().length).toBe(1)
})

test.each([
  [new DesktopError('DISK_FULL', '磁盘已满。'), '磁盘已满。', true],
  [new Error('no bridge'), '设置未保存，请重试。', true],
  [new DesktopError('CANCELLED', '已取消完全访问。'), undefined, false],
])('a save that ends in %s shows %s', async (failure, message, savedByRetry) => {
  const { fake, store } = await aForm()
  fake.answer('vrd:app-settings', () => Promise.reject(failure))
  await store.save({ showReasoning: true })
  expect(store.state.failure?.message).toEqual(message)
  expect(store.state.held?.settings.showReasoning).toBe(false)
  fake.keepSettings()
  // A failure that kept its patch is sent again and turns the setting on. A cancelled save leaves
  // no failure, so this retry only reads, and the setting stays off.
  await store.retry()
  expect(store.state.failure).toBeUndefined()
  expect(store.state.held?.settings.showReasoning).toEqual(savedByRetry)
})

test.each([
  ['a newer revision', aSettingsResult(4, { showReasoning: true }), true],
  ['the same revision', aSettingsResult(3, { showReasoning: true }), true],
  ['an older revision', aSettingsResult(2, { showReasoning: true }), false],
  ['another account', aSettingsResult(9, { showReasoning: true }, 2), false],
])('a push of %s', async (_case, pushed, taken) => {
  const { fake, store } = await aForm()
  // Sets the base at revision 3, against which the second push is measured: 4 and 3 are taken, 2
  // is not. The last case has revision 9 but belongs to account revision 2, while the store is for
  // 1.
  fake.push('vrd:app-settings-state', aSettingsResult(3))
  fake.push('vrd:app-settings-state', pushed)
  expect(store.state.held?.settings.showReasoning).toBe(taken)
})

test.each(['succeeds', 'fails'])('a save that %s after the account has gone touches nothing', async outcome => {
  const { fake, store } = await aForm()
  const calls = fake.hold('vrd:app-settings')
  const saved = store.save({ showReasoning: true })
  // The null push resets the store while the save is still held back, so the answer below arrives
  // after its run was aborted.
  fake.push('vrd:app-settings-state', null)
  if (outcome === 'succeeds') calls[0]?.resolve(aSettingsResult(1))
  else calls[0]?.reject(new DesktopError('SESSION_CHANGED', '账号已变更，请重新打开设置。'))
  await saved
  expect(store.state).toEqual({ saving: false })
})

/*
 * Tests the update button without rendering it, by feeding updates to the store and reading the
 * description or the state. The table covers the wording by phase and by what came before; the
 * last test covers pressing and how long an error lasts.
 */
import { expect, test, vi } from 'vitest'
import type { DesktopApi } from '../../common/bridge/index.ts'
import type { UpdateState } from '../../common/updates/index.ts'
import { describeUpdateButton, UpdateButtonStore } from './update-button-store.ts'

/**
 * `at` makes an update with no version, `found` one with version 2.0.0; `more` overrides either.
 */
const at = (phase: UpdateState['phase'], more?: Partial<UpdateState>): UpdateState => ({
  phase,
  message: '没连上',
  ...more,
})
const found = (phase: UpdateState['phase'], more?: Partial<UpdateState>) => at(phase, { version: '2.0.0', ...more })

// Only the last update's wording is compared, the earlier ones set the store's memory. So `ready`
// and then `checking` still shows a button, but with `current` in between the version is forgotten
// and no label is expected.
test.each<[UpdateState[], string?, string?]>([
  [[at('checking')]],
  [[at('error')]],
  [[found('available')], '下载新版', '下载新版 2.0.0'],
  [[found('downloading', { progress: 99.6 })], '正在下载 100%', '正在下载 100%，下载完成后由你确认更新'],
  [[found('ready', { channel: 'stable' })], '安装稳定版', '稳定版 2.0.0 已下载，点击确认安装并重启'],
  [[found('ready', { channel: 'latest' })], '更新并重启', '新版 2.0.0 已下载，点击确认安装并重启'],
  [[found('ready'), at('checking')], '正在准备', '下载新版 2.0.0'],
  [[found('ready'), at('error')], '下载新版', '没连上'],
  [[found('ready'), at('current'), at('error')]],
])('after %j the button reads %s', (updates, label, tooltip) => {
  // An empty API will do, because following an update never calls it.
  const store = new UpdateButtonStore({} as DesktopApi)
  const shown = updates.map(update => {
    store.follow(update)
    return describeUpdateButton(update, store.state)
  })
  expect(shown.at(-1)?.label).toEqual(label)
  expect(shown.at(-1)?.tooltip).toEqual(tooltip)
})

test('a double click asks once, and its failure stays until the update moves on', async () => {
  const installUpdate = vi.fn().mockRejectedValue(new Error('gone'))
  const store = new UpdateButtonStore({ installUpdate } as unknown as DesktopApi)
  store.follow(found('ready'))

  // The first press sets `running` before it waits for anything, so the second one returns early.
  await Promise.all([store.press(), store.press()])

  expect(installUpdate).toHaveBeenCalledOnce()
  // Same phase and same version: the error has to survive this.
  store.follow(found('ready'))
  expect(store.state).toMatchObject({ running: false, error: '更新操作未完成，请重试。' })
  store.follow(at('checking'))
  expect(store.state.error).toBe('')
})

/*
 * Runs AppTabsStore against a fake desktop that answers a read with the apps a test chose and a
 * write with the layout it was sent. The tests act through the store's public methods, then
 * compare its state and the layouts that were written.
 */
import { expect, test, vi } from 'vitest'
import type { AppsLayout } from '../../../common/workbench/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import type { AppDefinition } from './app-catalog.ts'
import { AppTabsStore } from './app-tabs-store.ts'

const registry = ['literature', 'plugins', 'sandbox', 'skills'].map(appId => ({ appId, title: appId }) as AppDefinition)

async function someTabs(apps: string[]) {
  const fake = new FakeDesktop().answer(
    'vrd:apps-layout',
    ({ layout }) => layout ?? ({ version: 1, apps } as AppsLayout),
  )
  // Says no by default, so a test has to turn it to yes before any content may be discarded.
  const confirm = vi.fn(() => false)
  const registerLeaveGuard = () => () => {}
  const store = new AppTabsStore({
    desktop: fake.desktop,
    registry,
    accountRevision: 1,
    projectId: 'p',
    registerLeaveGuard,
    confirm,
  })
  await store.load()
  // Reads carry no layout and drop out, which leaves one string for each write, in order.
  const stored = () => fake.asked('vrd:apps-layout').flatMap(({ layout }) => layout?.apps.join(' ') ?? [])
  return { fake, store, confirm, stored }
}

test('a tab opens beside the active one, and only a change of the order is stored', async () => {
  // Loading drops the repeated and the unknown app. Navigation is active at first, so skills opens
  // in front, which gives 'skills literature sandbox'.
  const { store, stored } = await someTabs(['literature', 'sandbox', 'literature', 'gone'])
  store.open('skills')
  store.handle({ appId: 'sandbox', section: 'apps', serial: 1 })
  store.open('plugins')
  store.handle({ appId: 'sandbox', section: 'apps', serial: 1 })
  // The second request with serial 1 is ignored, so plugins stays active. Literature is open but
  // was never shown, so it isn't mounted.
  expect(store.state).toMatchObject({ active: 'plugins', mounted: ['skills', 'sandbox', 'plugins'] })
  store.move('skills', 'literature', 'after')
  store.close(['plugins'])
  expect(store.state).toMatchObject({ active: 'sandbox', requests: { sandbox: { section: 'apps' } } })
  await expect
    .poll(stored)
    .toEqual([
      'skills literature sandbox',
      'skills literature sandbox plugins',
      'literature skills sandbox plugins',
      'literature skills sandbox',
    ])
})

test('unsaved content is discarded only after a yes, and a failed write is told until the next one succeeds', async () => {
  const { fake, store, confirm } = await someTabs(['sandbox', 'skills'])
  const discard = vi.fn()
  store.registerGuard('sandbox', { hasChanges: () => true, discard })
  store.close(['sandbox', 'skills'])
  expect(confirm).toHaveBeenCalledWith('sandbox有未保存或未提交的内容，放弃这些内容？')
  // One refusal keeps all the tabs of the call, also skills, which has no unsaved content.
  expect(store.state.tabs).toEqual(['sandbox', 'skills'])
  expect(discard.mock.calls).toEqual([])

  fake.disconnect('vrd:apps-layout')
  confirm.mockReturnValue(true)
  store.close(['sandbox'])
  expect(discard).toHaveBeenCalledOnce()
  // The tab closes although the write fails; the error is what tells of it.
  await expect.poll(() => store.state).toMatchObject({ tabs: ['skills'], error: '标签布局未保存。' })
  fake.answer('vrd:apps-layout', ({ layout }) => layout as AppsLayout)
  store.open('plugins')
  await expect.poll(() => store.state.error).toBe('')
})

/*
 * Checks the preferences store against a fake desktop that keeps one record and can be told to
 * fail. The tests follow a change through a failed read, a failed save and a change of sidebars,
 * and compare what the store shows with what the desktop holds.
 */
import { expect, test } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import {
  emptySidebarPreferences,
  type SidebarPreferences,
  validateSidebarPreferences,
} from '../../../common/projects/index.ts'
import { aHomeView } from '../../../common/workbench/workbench.fixture.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { SidebarPreferencesStore } from './sidebar-preferences-store.ts'

function somePreferences(stored: Partial<SidebarPreferences>) {
  const fake = new FakeDesktop()
  aPageOn(fake)
  // Shared by test and fake: the test flips `failing`, and reads in `stored` what really arrived.
  const desk = { stored: { ...emptySidebarPreferences(), ...stored }, failing: false }
  fake.answerKinds('vrd:workbench', {
    sidebarPreferences({ value }) {
      // A record that fails validation is refused like an outage, so an oversized one would never
      // show up in `stored`.
      if (desk.failing || (value && !validateSidebarPreferences(value))) throw new DesktopError('BUSY', '稍后再试')
      desk.stored = value ?? desk.stored
      return { ...aHomeView(), sidebarPreferences: desk.stored }
    },
  })
  return { desk, store: new SidebarPreferencesStore(fake.desktop, 1) }
}

test('what could not be read is not saved over, and changes made meanwhile join it', async () => {
  const { desk, store } = somePreferences({ collapsed: { a: false, b: false } })
  desk.failing = true
  store.observe()
  await pass()
  desk.failing = false
  store.setFlag('collapsed', 'b', true)
  // Well past the 350 ms save delay, so the timer has fired and the save was held back because
  // nothing had been loaded.
  await pass(1000)
  expect(store.state.error).toBe('稍后再试')
  expect(desk.stored.collapsed).toEqual({ a: false, b: false })
  // Reads first, then lays the early change over the record: b becomes true, a stays as stored.
  await store.retry()
  expect(store.state.error).toBe('')
  expect(desk.stored.collapsed).toEqual({ a: false, b: true })
})

test('a failed save is made up for when the sidebar goes, also with a full record', async () => {
  // A full record: one more key pushes out the oldest, p0.
  const collapsed = Object.fromEntries(Array.from({ length: 2000 }, (_, index) => [`p${index}`, true]))
  const { desk, store } = somePreferences({ collapsed })
  const leave = store.observe()
  await pass()
  desk.failing = true
  store.setFlag('collapsed', 'new', false)
  // Lets the delayed save run and fail, so that only leaving can still store the change.
  await pass(350)
  desk.failing = false
  leave()
  await pass()
  expect(desk.stored.collapsed.p0).toBeUndefined()
  expect(desk.stored.collapsed.new).toBe(false)
})

test('the second session that is shown unfolds its project, also when the sidebar has gone in between', async () => {
  const { store } = somePreferences({})
  const leave = store.observe()
  await pass()
  store.recordOpenSession('a', 's1')
  leave()
  // A second sidebar observes the same store, which still remembers s1; s2 therefore counts as a
  // move and unfolds b, while a stays untouched.
  store.observe()
  store.recordOpenSession('b', 's2')
  await pass(350)
  expect(store.state.value).toMatchObject({ collapsed: { b: false }, recent: { a: 's1', b: 's2' } })
  expect(store.state.value.collapsed.a).toBeUndefined()
})

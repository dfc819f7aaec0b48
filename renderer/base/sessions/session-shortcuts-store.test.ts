/*
 * Checks how the shortcuts store reads, changes and saves its record, against a fake desktop that
 * keeps the record in memory. `someShortcuts` puts a record there, observes a store and lets the
 * first read arrive. The tests then change the pins, let the save run and compare what the desktop
 * holds, not just the store's state.
 */
import { expect, onTestFinished, test } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import type { SessionShortcutsRecord } from '../../../common/projects/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aPageOn, pass } from '../page.fixture.ts'
import { raiseWindowEvent } from '../window-events.ts'
import { SessionShortcutsStore } from './session-shortcuts-store.ts'

const aPin = (id: string) => ({
  target: { sessionId: id, projectId: 'p1' },
  title: id,
  projectName: '肝脏',
  location: '本地',
})
const pins = (count: number) => Array.from({ length: count }, (_, index) => aPin(`s${index}`))

async function someShortcuts(stored: Partial<SessionShortcutsRecord>) {
  const fake = new FakeDesktop()
  aPageOn(fake)
  // Tests read `stored` to see what was really saved, and set `failing` to have writes refused
  // from then on.
  const desk = { stored: { version: 1, pins: [], seen: {}, ...stored } as SessionShortcutsRecord, failing: false }
  fake.answerKinds('vrd:business-draft', {
    read: () => desk.stored,
    write({ value }) {
      // Counts bytes of UTF-8 and not characters, as one '长' takes three. A refused write leaves
      // `stored` as it was.
      if (desk.failing || Buffer.byteLength(JSON.stringify(value)) > MiB)
        throw new DesktopError('INVALID_INPUT', '无效')
      desk.stored = value as SessionShortcutsRecord
      return null
    },
  })
  const store = new SessionShortcutsStore(fake.desktop, 1)
  onTestFinished(store.observe())
  await pass()
  return { desk, store }
}

test('the 201st pin is refused until another has gone', async () => {
  const { desk, store } = await someShortcuts({ pins: pins(200) })
  // With 200 pins the list is full, so this one just sets the error. Toggling the pinned `s0` next
  // removes it, which leaves 199 and room for one more.
  store.togglePin(aPin('more'))
  expect(store.state.error).toContain('上限')
  store.togglePin(aPin('s0'))
  // The title of 1500 characters is cut to 1000, as the last stored pin shows.
  store.togglePin({ ...aPin('more'), title: '长'.repeat(1500) })
  await pass()
  expect(desk.stored.pins.length).toBe(200)
  expect(desk.stored.pins.at(-1)?.title.length).toBe(1000)
  expect(store.state.error).toBe('')
})

test('a pin follows its session to another id, in its place', async () => {
  const { desk, store } = await someShortcuts({ pins: pins(3) })
  store.movePin(aPin('s1').target, { id: 'thread', name: '比较两组' })
  // No pin has this target, so the call must leave the list alone.
  store.movePin(aPin('gone').target, { id: 'thread' })
  await pass()
  const moved = { ...aPin('thread'), title: '比较两组' }
  expect(desk.stored.pins).toEqual([aPin('s0'), moved, aPin('s2')])
})

test('an invalid record is never written over', async () => {
  // One pin more than the limit makes the record invalid, so the store never counts as loaded and
  // both changes below are dropped.
  const { desk, store } = await someShortcuts({ pins: pins(201) })
  store.togglePin(aPin('s0'))
  store.seen('key', 'signature')
  await pass()
  expect(desk.stored.pins.length).toBe(201)
  expect(store.state.loaded).toBe(false)
})

test('a failed save is repeated when the window gets the focus', async () => {
  const { desk, store } = await someShortcuts({})
  desk.failing = true
  store.togglePin(aPin('s1'))
  await pass()
  expect(store.state.error).toContain('暂未保存')
  desk.failing = false
  // Observing the store has tied its `retry` to the window's focus, which saves the pin that is
  // still in the state.
  raiseWindowEvent('focus')
  await pass()
  expect(desk.stored.pins.length).toBe(1)
  expect(store.state.error).toBe('')
})

test('the oldest seen statuses give way before the record gets too large to save', async () => {
  // 300 values of 4000 characters make about 1.2 million bytes, over the 1,048,576 of 1 MiB.
  // Roughly forty of the first entries have to go, so `k0` is lost and `k299` stays.
  const seen = Object.fromEntries(Array.from({ length: 300 }, (_, index) => [`k${index}`, 'x'.repeat(4000)]))
  const { desk, store } = await someShortcuts({ seen })
  store.togglePin(aPin('s1'))
  await pass()
  expect(desk.stored.pins.length).toBe(1)
  expect('k0' in desk.stored.seen).toBe(false)
  expect('k299' in desk.stored.seen).toBe(true)
})

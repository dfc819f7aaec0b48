/*
 * Checks how texts are looked up and filled in, and how the language is chosen, stored and
 * announced. The lookups share one catalogue and name their language outright; the tests that
 * switch it make their own.
 */
import { expect, test, vi } from 'vitest'
import type { LanguageStorage } from './language.ts'
import { MessageCatalogue } from './message-catalogue.ts'

/**
 * Gives null for a missing key, as the browser's storage does.
 */
function aStorage(): LanguageStorage {
  const items = new Map<string, string>()
  return { getItem: key => items.get(key) ?? null, setItem: (key, value) => void items.set(key, value) }
}

const catalogue = new MessageCatalogue(aStorage())
const chinese = catalogue.translator('shell', 'zh-CN')
const english = catalogue.translator('shell', 'en-US')

test('texts are found by path, by position and across namespaces', () => {
  expect(chinese('nav.plans')).toBe('计划')
  expect(english('shell:nav.plans')).toBe('Plans')
  // A number in the path is a position in a list, counted from 0.
  expect(chinese('home.scenes.6')).toBe('流程自动化')
  expect(english('home.scenes.6')).toBe('Automation')
  expect(english('auth:retryAfter', { seconds: 59 })).toBe('Retry in 59s')
})

// The `$&` would be expanded by a replacement given as plain text, and `{{count}}` would be
// replaced again by a second pass.
test.each([
  [0, '0 unread messages'],
  [12_000, '12000 unread messages'],
  ['<b>$&</b>', '<b>$&</b> unread messages'],
  ['{{count}}', '{{count}} unread messages'],
])('the value %s is inserted as it is', (count, text) => {
  expect(english('unreadMessages', { count })).toBe(text)
})

test('a wrong key does not compile, and shows its path when it gets through', () => {
  // @ts-expect-error beyond the list
  expect(english('home.scenes.7')).toBe('home.scenes.7')
  // @ts-expect-error a group, not a text
  expect(english('shell:nav')).toBe('nav')
  // @ts-expect-error belongs to another namespace
  expect(english('cancel')).toBe('cancel')
  // @ts-expect-error the value is missing
  expect(english('unreadMessages')).toBe('{{count}} unread messages')
})

test('every namespace is there from the start, in both languages', () => {
  expect(chinese('settings:appearance.themes.midnight-dark.name')).toBe('深空夜幕')
  expect(english('settings:legal.version', { version: 2 })).toBe('Version 2')
})

test.each([
  ['en', 'en-US'],
  ['en-GB', 'en-US'],
  ['zh', 'zh-CN'],
  ['fr-FR', 'zh-CN'],
])('choosing %s shows %s, also after a restart', (code, language) => {
  const storage = aStorage()
  const first = new MessageCatalogue(storage)
  expect(first.language()).toBe('zh-CN')
  const seen: string[] = []
  // Reads the language inside the listener, so the change must be made before it is announced.
  first.subscribe(() => seen.push(first.language()))
  first.setLanguage(code)
  expect(seen).toEqual([language])
  // A new catalogue on the same storage stands for the restart.
  expect(new MessageCatalogue(storage).language()).toBe(language)
})

test('the language switches even when the choice cannot be stored', () => {
  // Reading still works here; only the write throws.
  const full = new MessageCatalogue({ ...aStorage(), setItem: vi.fn().mockThrow(new Error('full')) })
  full.setLanguage('en-US')
  expect(full.language()).toBe('en-US')
})

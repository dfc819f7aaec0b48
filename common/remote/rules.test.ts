/*
 * Checks the rules for names, typed folder paths, browsing bounds and resource cursors that remote
 * clients are held to. Both `posix` and `win32` rules are passed in, so each system's paths are
 * tested on any machine.
 */
import { posix, win32 } from 'node:path'
import { expect, test } from 'vitest'
import {
  browsingBound,
  expandRemoteDirectoryPath,
  parseResourceCursor,
  type RemoteScope,
  resourceCursorPrefix,
  validateDeviceName,
  validateRemoteProjectName,
} from './index.ts'

test('a device name is trimmed and composed, and counted in characters', () => {
  // An e followed by a combining accent is stored as the single character é.
  expect(validateDeviceName(' Cafe\u0301 ')).toBe('Café')
  // Forty emoji are within the limit although they take 80 UTF-16 units, because the limit counts
  // code points.
  expect(validateDeviceName('🧬'.repeat(40))).toHaveLength(80)
  expect(() => validateDeviceName(7)).toThrow('请填写本机标识。')
  for (const name of [' ', 'a'.repeat(41), 'a\nb', 'a\u200bb', 'a\u2028b']) {
    expect(() => validateDeviceName(name), name).toThrow('1–40')
  }
})

test('a project name is one that every system takes for a folder', () => {
  // `console` merely begins like the reserved `CON`, and a dot is refused only at the end.
  expect([' 细胞 ', 'console', 'a.b'].map(validateRemoteProjectName)).toEqual(['细胞', 'console', 'a.b'])
  // `lpt1.txt` is refused because an extension doesn't free a reserved device name. The number 3
  // counts as an empty name.
  for (const name of ['', '..', '../x', 'a\\b', 'a:b', 'a.', 'CON', 'lpt1.txt', 'a\0', 'a'.repeat(101), 3]) {
    expect(() => validateRemoteProjectName(name), String(name)).toThrow('请使用有效的项目名称。')
  }
})

// A backslash after `~` means the home folder only under `win32`. `D:data` is relative to the
// drive's current folder, so it isn't a full path.
test.each([
  [posix, '~', '/home/li'],
  [posix, '~/a/../b', '/home/li/b'],
  [posix, '/data//x', '/data/x'],
  [posix, '~\\a', /完整路径/],
  [posix, '~li', /完整路径/],
  [posix, 'data', /完整路径/],
  [posix, `/${'a'.repeat(1024)}`, /有效的/],
  [posix, '/a\nb', /有效的/],
  [win32, '~\\a', 'C:\\Users\\li\\a'],
  [win32, '~/a', 'C:\\Users\\li\\a'],
  [win32, 'D:/data/x', 'D:\\data\\x'],
  [win32, 'D:data', /完整路径/],
])('a typed path %#', (rules, typed, outcome) => {
  const expand = () => expandRemoteDirectoryPath(typed, rules === win32 ? 'C:\\Users\\li' : '/home/li', rules)
  // A string is the expected path, a pattern the expected error.
  if (typeof outcome === 'string') expect(expand()).toBe(outcome)
  else expect(expand).toThrow(outcome)
})

// A `directory_root` wins in any scope. Without one, only a computer that isn't a cloud one and
// has all projects open is unbounded.
test.each<[Partial<RemoteScope>, string | undefined]>([
  [{}, '/open'],
  [{ scope: 'account-projects' }, undefined],
  [{ scope: 'account-projects', cloud: true }, '/open'],
  [{ scope: 'account-projects', directory_root: '/qa' }, '/qa'],
])('browsing under %j is bound by %s', (scope, bound) => {
  expect(browsingBound({ node_id: '', host_token: '', workspace: '/open', ...scope })).toBe(bound)
})

const cursorOf = (query: object) => resourceCursorPrefix + JSON.stringify(query)

test('a resource cursor is told from one of the history, up to its full length', () => {
  const root = { kind: 'files.list', offset: 0, path: '' }
  expect(parseResourceCursor('abc')).toBeNull()
  // Trailing spaces are valid in JSON, so padding changes only the length: 4096 is accepted, 4097
  // refused.
  expect(parseResourceCursor(cursorOf(root).padEnd(4096))).toEqual(root)
  expect(() => parseResourceCursor(cursorOf(root).padEnd(4097))).toThrow('MOBILE_RESOURCE_QUERY')
})

// Each change spoils an otherwise valid cursor. An empty path suits only `files.list`, and an
// extra field such as `project_id` is refused, not ignored.
test.each([
  ...['', '/etc/passwd', '../x', 'a/./b', 'a//b', 'a\\b', 'C:x', 'a\0'].map(path => ({ path })),
  { offset: 2 ** 30 + 1 },
  { offset: -1 },
  { project_id: 'another' },
  { kind: 'files.read' },
])('a resource cursor with %j is refused', change => {
  const cursor = cursorOf({ kind: 'files.chunk', offset: 0, path: 'a.txt', ...change })
  expect(() => parseResourceCursor(cursor)).toThrow('MOBILE_RESOURCE_QUERY')
})

/*
 * Checks how reference lines are added to a draft: on a line of their own, once, and only for
 * valid cloud references.
 */
import { expect, test } from 'vitest'
import { appendCloudPathReference, appendLocalFileReference } from './reference-lines.ts'

const line = '本地文件引用："a.csv"'

test.each([
  ['', `${line}\n`],
  ['看看', `看看\n${line}\n`],
  ['看看\n', `看看\n${line}\n`],
  [`${line}\n看看`, `${line}\n看看`],
  [`看看${line}`, `看看${line}\n${line}\n`],
])('a reference added to %j', (draft, expected) => {
  expect(appendLocalFileReference(draft, 'a.csv')).toBe(expected)
})

/**
 * The quotes and the line break must come out escaped, or the path would spill onto a second line.
 */
const reference = { nodeId: 'a'.repeat(32), kind: 'file', path: '我的文件/"a"\nb' } as const

test('no path can break out of its line', () => {
  expect(appendCloudPathReference('', reference)).toBe('云盘路径："我的文件/\\"a\\"\\nb"\n')
})

// Each case spoils one field of a valid reference; 4097 characters is one over the limit.
test.each([
  ['an id in upper case', { nodeId: 'A'.repeat(32) }],
  ['an empty path', { path: '' }],
  ['too long a path', { path: 'a'.repeat(4097) }],
  ['a NUL', { path: 'a\0' }],
])('a cloud reference with %s is refused', (_, fields) => {
  expect(() => appendCloudPathReference('', { ...reference, ...fields })).toThrow('云盘文件路径无效')
})

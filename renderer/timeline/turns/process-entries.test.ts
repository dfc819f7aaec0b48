/*
 * Checks the grouping of timeline items in a shorthand: a string has one letter per item, and the
 * result is written back with square brackets for groups, angle brackets for activities and bare
 * letters for single items.
 */
import { expect, test } from 'vitest'
import { anItem } from '../../../common/conversation/conversation.fixture.ts'
import type { DisplayItem } from '../../../common/conversation/index.ts'
import { type GroupingOptions, groupProcessItems, processGroupSummary } from './process-entries.ts'

const command = { type: 'commandExecution' }
const started = { type: 'subAgentActivity', subAgentActivity: { kind: 'started', agentThreadId: 'a', agentPath: '' } }
/**
 * `m` overrides nothing and is the fixture's plain message, while `_` has blank text. `p` is a
 * start that hasn't finished, unlike `s`.
 */
const kinds: Record<string, Partial<DisplayItem>> = {
  c: command,
  t: { type: 'mcpToolCall' },
  r: { type: 'reasoning' },
  m: {},
  _: { text: ' ' },
  w: { ...command, toolDisplay: { title: '', state: 'waiting', status: '', fields: [] } },
  s: started,
  p: { ...started, status: 'inProgress' },
}

/**
 * The index keeps the ids apart, and the letter in front is read back from them later: 'crc'
 * becomes c0, r1, c2.
 */
const itemsOf = (letters: string) =>
  [...letters].map((letter, index) => anItem({ id: letter + index, ...kinds[letter] }))

test.each<[string, string, GroupingOptions, string]>([
  ['a message splits a run of commands', 'crcmc', {}, '[crc] m [c]'],
  ['reasoning opens no group', 'rc', {}, 'r [c]'],
  ['an empty message splits nothing', 'c_c', {}, '[cc]'],
  ['a call that waits for the user stays in sight', 'cwc', {}, '[c] w [c]'],
  ['nothing folds when that is off', 'crc', { disabled: true }, 'c r c'],
  ['only finished starts stand together', 'sspsc', { subAgentActivities: true }, '<ss> <p> <s> [c]'],
])('%s', (_case, letters, options, drawn) => {
  const entries = groupProcessItems(itemsOf(letters), 'n', options).map(({ kind, items }) => {
    const inside = items.map(({ id }) => id[0]).join('')
    return { item: inside, group: `[${inside}]`, activity: `<${inside}>` }[kind]
  })
  expect(entries.join(' ')).toBe(drawn)
})

test('a group keeps its id while it grows, and a repeated item its place', () => {
  // Has the id of the first command but another status, so the later version must show up in the
  // first place.
  const again = anItem({ id: 'c0', ...command, status: 'failed' })
  expect(groupProcessItems([...itemsOf('cc'), again], 'n')).toMatchObject([
    { id: 'process-group:n:c0', items: [again, { id: 'c1' }] },
  ])
})

// Reasoning isn't counted, and a single call of another type changes the wording for the whole
// group.
test.each([
  ['crc', '执行了 2 次命令'],
  ['ct', '调用了 2 次工具'],
])('the group %s is called %s', (letters, label) => {
  expect(processGroupSummary(itemsOf(letters))).toBe(label)
})

/*
 * Tests which keys, kinds and callers `ruleFor` lets through, and which values `admitValue`
 * accepts for a key. The tables mix keys with an open ending and fixed ones, and the limits are
 * tried at the last length that fits and one above it.
 */
import { expect, test } from 'vitest'
import { admitValue, type DraftCaller, ruleFor } from './draft-keys.ts'

// The key in an array would read as 'direct-1' if it were turned into text, so that row shows that
// only a real string passes.
test.each<[key: unknown, kind: string, caller: DraftCaller, allowed: boolean]>([
  ['direct-thread_1', 'stage-file', 'public', true],
  ['business-sync-drive-user-42', 'write', 'public', true],
  [`plans-cloud-history-extra-${'a'.repeat(32)}`, 'clear', 'public', true],
  ['share-cloud-folder-outbox', 'discard-file', 'internal', true],
  ['direct-../../account', 'write', 'public', false],
  [['direct-1'], 'read', 'public', false],
  ['business-sync-drive-user-042', 'write', 'public', false],
  ['direct-1', 'discard-file', 'public', false],
  ['direct-1', 'list', 'public', false],
  ['direct-1', 'read', 'internal', false],
  ['cloud-session-reads-v1', 'stage-file', 'public', false],
  ['share-outbox', 'read', 'public', false],
  ['project-organization-v1', 'write', 'public', false],
  ['plans-cloud-migration-private-v1', 'read', 'internal', false],
])('%s, %s by a %s caller: %s', (key, kind, caller, allowed) => {
  // Wrapped in a function so that `expect` itself catches what `ruleFor` throws.
  const attempt = expect(() => ruleFor(key, kind, caller))
  if (allowed) attempt.not.toThrow()
  else attempt.toThrow('无效的草稿。')
})

test.each([
  ['collaboration-expressions', 8_192, '会话状态超过保存限制。'],
  ['desktop-notifications-v1', 65_536, '提醒状态超过保存限制。'],
  ['cloud-composer-v1', 4_194_304, '云端草稿超过保存限制。'],
])('%s holds %i characters of JSON', (key, limit, message) => {
  // The quotes of the JSON take two characters, so a limit of 8,192 is met by 8,190 characters of
  // text. Each of them takes three bytes in UTF-8, so a count in bytes would fail this test.
  const write = (length: number) => admitValue(ruleFor(key, 'write', 'public'), '字'.repeat(length - 2))

  expect(write(limit)).toHaveLength(limit)
  expect(() => write(limit + 1)).toThrow(expect.objectContaining({ code: 'DRAFT_LIMIT', message }))
})

test.each([
  ['sidebar-session-shortcuts-v1', { version: 2, pins: [], seen: {} }, '无效的快捷入口设置。'],
  ['cloud-sidebar-operation-v1', { id: 'operation-0001' }, '无效的云端会话操作。'],
  ['direct-1', undefined, '草稿超过保存限制。'],
])('%s refuses %j', (key, value, message) => {
  // The last row matters because `undefined` has no JSON text at all, and must still be refused
  // with a draft error.
  expect(() => admitValue(ruleFor(key, 'write', 'public'), value)).toThrow(message)
})
